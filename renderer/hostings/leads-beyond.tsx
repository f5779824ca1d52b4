import { type Hosting, preparedWorkspaceRequests } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

/** Tells the owner of a workspace that was prepared for them where its saved access also opens the websites of others. */
export function LeadsBeyond({ hosting }: { hosting: Pick<Hosting, 'id' | 'name'> }) {
  const { data } = useWorkspace();
  return data.role === 'owner' && data.client_onboarding ? <Known hosting={hosting} /> : null;
}

function Known({ hosting: { id, name } }: { hosting: Pick<Hosting, 'id' | 'name'> }) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { value } = useRemote(preparedWorkspaceRequests.savedAccess, { org: orgId });
  return value?.leadingBeyond.includes(id) ? (
    <p className="text-small text-warn">{t('websites.accessLeadsBeyond', { name })}</p>
  ) : null;
}
