import { CircleAlert } from 'lucide-react';
import { Button, useSaidOnce, useTryAgain } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';

type NoticeBarProps = {
  /** The window's own failure: it wins, and stays until it is over. */
  error: string;
  notice: string;
  /** The notice tells of nothing that went wrong. */
  isCalm: boolean;
  onDismiss: () => void;
  /** Asks the service again; left out where the page itself offers that. */
  onRetry: (() => unknown) | undefined;
};

export function NoticeBar({ error, notice, isCalm, onDismiss, onRetry }: NoticeBarProps) {
  const t = useT();
  const { place, retryAll } = useSaidOnce(errorText(error), onRetry);
  const { isTrying, tryAgain } = useTryAgain(retryAll);
  if (!error && !notice) return null;
  return (
    <div ref={place} role="alert" className="notice-bar">
      {(error || !isCalm) && <CircleAlert />}
      <span className="min-w-0 flex-1">{errorText(error || notice)}</span>
      {error && onRetry && (
        <Button variant="ghost" size="sm" disabled={isTrying} onClick={tryAgain}>
          {t('common.WorkbenchTryAgain')}
        </Button>
      )}
      {!error && (
        <Button variant="ghost" size="sm" onClick={onDismiss}>
          {t('common.WorkbenchDismiss')}
        </Button>
      )}
    </div>
  );
}
