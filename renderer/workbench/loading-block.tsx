import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type LoadingBlockProps = {
  failed: boolean;
  hasWorkspace: boolean;
  onRetry: () => void;
  onNewWorkspace: () => void;
};

/** Stands for the panes until the workspace is there. */
export function LoadingBlock(props: LoadingBlockProps) {
  const { failed, hasWorkspace, onRetry, onNewWorkspace } = props;
  const t = useT();
  return (
    <div
      className="after-a-moment flex h-full flex-col items-center justify-center gap-3 text-muted"
      role="status"
    >
      {failed && t('common.WorkbenchWorkspaceUnavailable')}
      {!failed &&
        (hasWorkspace
          ? t('common.WorkbenchOpeningWorkspace')
          : t('common.WorkbenchChooseOrCreateAWorkspaceTo'))}
      {!failed && !hasWorkspace && (
        <Button onClick={onNewWorkspace}>{t('common.AppCreateWorkspace')}</Button>
      )}
      {failed && (
        <Button variant="outline" onClick={onRetry}>
          {t('common.WorkbenchTryAgain')}
        </Button>
      )}
    </div>
  );
}
