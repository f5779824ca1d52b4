import { Check, Copy, X } from 'lucide-react';
import { useState } from 'react';
import type { ActionNoticeItem } from '../../../shared/bridge/index.ts';
import { Button, Failure, IconButton } from '../../kit/index.ts';
import { uiLabel, useT } from '../../language/index.ts';
import { useActionNotices } from './store.ts';

/** The oldest password that waits for this website's person; the next one follows when it is closed. */
export function ActionNotices({ siteId }: { siteId: string | undefined }) {
  const [notice, ...waiting] = useActionNotices().filter((one) => one.siteId === siteId);
  if (!siteId || !notice) return null;
  return <ActionNotice key={notice.id} notice={notice} waiting={waiting.length} />;
}

type ActionNoticeProps = { notice: ActionNoticeItem; waiting: number };

/** The only place where a created WordPress user's temporary password is shown. */
function ActionNotice({ notice, waiting }: ActionNoticeProps) {
  const t = useT();
  const [isCopied, setCopied] = useState(false);
  const [error, setError] = useState('');
  const { id, username, email, role, website, password } = notice;

  async function send(action: 'copy' | 'dismiss') {
    setError('');
    try {
      await window.trellane?.actionNotices({ action, id });
      if (action === 'copy') setCopied(true);
    } catch {
      setError(
        t(
          action === 'copy'
            ? 'common.ActionNoticeThePasswordCouldNotBeCopied'
            : 'common.ActionNoticeTheNoticeCouldNotBeClosed',
        ),
      );
    }
  }

  return (
    <section aria-label={t('common.ActionNoticeWordPressUserCreated')} className="chat-card">
      <p role="status" className="sr-only">
        {t('common.ActionNoticeWordPressUser')} {username}{' '}
        {t('common.ActionNoticeCreatedItsTemporaryPasswordIsIn')}
      </p>
      <header className="flex items-center justify-between gap-2">
        <h3 className="font-semibold text-strong">
          {t('common.ActionNoticeWordPressUserCreated')}
        </h3>
        <IconButton
          label={t('common.ActionNoticeClosePasswordNotice')}
          onClick={() => send('dismiss')}
        >
          <X />
        </IconButton>
      </header>
      <p className="wrap-anywhere">
        {username} ({uiLabel(role)}), {email} {t('common.ActionNoticeOn')} {website}
      </p>
      <div className="flex flex-wrap items-center gap-2">
        <code className="wrap-anywhere select-all">{password}</code>
        <Button size="sm" variant="outline" onClick={() => send('copy')}>
          {isCopied ? <Check /> : <Copy />}
          {t(isCopied ? 'common.ActionNoticeCopied' : 'common.ActionNoticeCopyPassword')}
        </Button>
      </div>
      <p className="text-muted text-small">
        {t('common.ActionNoticeSaveThisTemporaryPasswordNowIt')}
      </p>
      {waiting > 0 && <p>{t('common.pendingPasswords', { count: waiting })}</p>}
      <Failure text={error} />
    </section>
  );
}
