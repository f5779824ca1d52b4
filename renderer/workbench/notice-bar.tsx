import { CircleAlert } from 'lucide-react';
import { Button } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';

type NoticeBarProps = {
  /** The window's own failure: it wins, and stays until it is over. */
  error: string;
  notice: string;
  onDismiss: () => void;
};

export function NoticeBar({ error, notice, onDismiss }: NoticeBarProps) {
  const t = useT();
  if (!error && !notice) return null;
  return (
    <div role="alert" className="notice-bar">
      <CircleAlert />
      <span className="min-w-0 flex-1">{errorText(error || notice)}</span>
      {!error && (
        <Button variant="ghost" size="sm" onClick={onDismiss}>
          {t('common.WorkbenchDismiss')}
        </Button>
      )}
    </div>
  );
}
