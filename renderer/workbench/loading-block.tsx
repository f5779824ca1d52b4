import { LayoutGrid } from 'lucide-react';
import { Button, Empty, Loading } from '../kit/index.ts';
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
  if (!failed && hasWorkspace)
    return (
      <Loading className="flex h-full items-center justify-center">
        {t('common.WorkbenchOpeningWorkspace')}
      </Loading>
    );
  return (
    <Empty
      role="status"
      className="after-a-moment h-full"
      icon={LayoutGrid}
      text={t(
        failed
          ? 'common.WorkbenchWorkspaceUnavailable'
          : 'common.WorkbenchChooseOrCreateAWorkspaceTo',
      )}
    >
      <Button onClick={failed ? onRetry : onNewWorkspace}>
        {t(failed ? 'common.WorkbenchTryAgain' : 'common.AppCreateWorkspace')}
      </Button>
    </Empty>
  );
}
