import { type Website, websiteRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { Button, Failure, formatDateWithAge } from '../../kit/index.ts';
import { ownedCopy, useT } from '../../language/index.ts';
import { websiteKeyStatus } from '../../websites/index.ts';
import { useOperation, useWindowStore, useWorkspace } from '../../window/index.ts';

/** Whether the website has a login of its own on its server. Whoever manages it has one made here, or checked. */
export function WebsiteKey({ site, mayManage }: { site: Website; mayManage: boolean }) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, operate } = useOperation();
  const key = data.website_keys.find(({ site_id }) => site_id === site.id);
  const hosting = data.hosting.find(({ id }) => id === site.hosting_id);
  const isAvailable =
    hosting !== undefined && data.website_key_providers.includes(hosting.provider);
  const { label, detail } = websiteKeyStatus(key, isAvailable);

  const check = () =>
    operate(async () => {
      const place = { org: orgId, site: site.id, body: {} };
      const { state, reason } = await ask(websiteRequests.checkKey, place);
      await store.refresh();
      // One that shares its server needs none, and reads so above.
      if (state === 'failed' && reason) throw new Error(reason);
    }, t('websites.WebsiteKeyRowTheWebsiteKeyCouldNotBe'));

  return (
    <div className="flex flex-col items-start gap-1">
      <span>
        <strong role="status">
          {isBusy ? t('websites.WebsiteKeyRowChecking') : ownedCopy(label)}
        </strong>{' '}
        {mayManage && isAvailable && site.status === 'verified' && (
          <Button variant="link" size="sm" disabled={isBusy} onClick={check}>
            {t(key ? 'websites.WebsiteKeyRowCheckAgain' : 'websites.WebsiteKeyRowCreateKey')}
          </Button>
        )}
      </span>
      <span className="text-muted">{ownedCopy(detail)}</span>
      {key?.checked_at && (
        <span className="text-faint">
          {t('websites.WebsiteKeyRowLastCheck')} {formatDateWithAge(key.checked_at)}
        </span>
      )}
      <Failure text={failure} />
    </div>
  );
}
