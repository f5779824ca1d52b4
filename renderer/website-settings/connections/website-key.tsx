import { useEffect } from 'react';
import type { Website } from '../../../shared/cloud/index.ts';
import { Button, Failure, formatDateWithAge } from '../../kit/index.ts';
import { ownedCopy, useT } from '../../language/index.ts';
import { useOwnKey, websiteKeyStatus } from '../../websites/index.ts';
import { useWindowStore } from '../../window/index.ts';

/** Whether the website has a login of its own on its server. Whoever manages it has one made here, or checked. */
export function WebsiteKey({ site, mayManage }: { site: Website; mayManage: boolean }) {
  const t = useT();
  const { key, isOffered, canCheck, isBusy, failure, check } = useOwnKey(site.id);
  const { label, detail } = websiteKeyStatus(key, isOffered);
  const store = useWindowStore();
  // Where work waits for its login, people are sent here to see what is wrong with it by now.
  useEffect(() => void store.refresh({ silent: true }), [store]);
  return (
    <div className="flex flex-col items-start gap-1">
      <span>
        <strong role="status">
          {isBusy ? t('websites.WebsiteKeyRowChecking') : ownedCopy(label)}
        </strong>{' '}
        {mayManage && canCheck && (
          <Button variant="link" size="sm" disabled={isBusy} onClick={check}>
            {t(key ? 'websites.WebsiteKeyRowCheckAgain' : 'websites.WebsiteKeyRowCreateKey')}
          </Button>
        )}
      </span>
      <span className="text-muted">
        {key?.keepsOut ? t('problems.websiteLoginNone') : ownedCopy(detail)}
      </span>
      {key?.checked_at && (
        <span className="text-faint">
          {t('websites.WebsiteKeyRowLastCheck')} {formatDateWithAge(key.checked_at)}
        </span>
      )}
      <Failure text={failure} />
    </div>
  );
}
