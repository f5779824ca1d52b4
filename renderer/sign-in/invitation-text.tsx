import type { InvitationPreview } from '../../shared/cloud/index.ts';
import { uiLabel, useT } from '../language/index.ts';

/** What accepting the invitation means. */
export function InvitationText({ invitation }: { invitation: InvitationPreview }) {
  const t = useT();
  const { email, workspace, role, ownerClaim, resourceKind, resourceName } = invitation;
  if (ownerClaim)
    return (
      <p>
        {t('settings.AuthPageBecomeTheOwnerOf')} <strong>{workspace}</strong>
        {t('settings.AuthPageUsing')} {email}.{' '}
        {t('settings.AuthPageYouControlBrightfenSupportAccess')}
      </p>
    );
  if (resourceKind)
    return (
      <p>
        {t('settings.AuthPageAcceptAccessTo')} <strong>{resourceName}</strong>
        {t('settings.AuthPageSharedBy')} <strong>{workspace}</strong>
        {t('settings.AuthPageUsing')} {email}
        {t('settings.AuthPageYourAccessIsLimitedToThe')}{' '}
        {resourceKind === 'site' ? 'website' : 'hosting'}.
      </p>
    );
  return (
    <p>
      {t('settings.AuthPageJoin')} <strong>{workspace}</strong> {t('settings.AuthPageAsAn')}{' '}
      <strong>{uiLabel(role)}</strong>
      {t('settings.AuthPageUsing')} {email}.
    </p>
  );
}
