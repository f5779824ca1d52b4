import { MANAGERS } from '../../shared/cloud/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

/** For a member to whom no website was opened yet: whom to ask. */
export function AwaitsAccess() {
  const t = useT();
  const { data } = useWorkspace();
  const people = data.members.filter(({ role }) => MANAGERS.includes(role));
  return (
    <p className="wrap-anywhere text-muted">
      {t('common.awaitsAccess', { people: people.map(({ email }) => email).join(', ') })}
    </p>
  );
}
