import { Plug } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { lateTool } from '../../chat/index.tsx';
import { useAccountConnections } from '../../github/index.tsx';
import { Button, classes, Empty } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { thisComputer } from '../../this-computer/index.ts';
import { useAi } from '../../window/index.ts';

type ChatSetupGateProps = {
  /** This computer has told of its AI tools. */
  aiKnown: boolean;
  /** Some AI tool is connected and offers a model. */
  aiReady: boolean;
  /** A setup page shows the conversation; there it helps to connect the rest. */
  setup: boolean;
  onSetup: () => void;
  children: ReactNode;
};

/** Keeps a conversation out of sight, but alive, until an AI tool and GitHub are connected. */
export function ChatSetupGate(props: ChatSetupGateProps) {
  const { aiKnown, aiReady, setup, onSetup, children } = props;
  const { connection, failed, retry } = useAccountConnections();
  const hasGitHub = connection?.connected === true;
  const [wasOpen, setWasOpen] = useState(false);
  if (aiReady && hasGitHub && !wasOpen) setWasOpen(true);
  // Who loses their AI on the way reads why where their message stands.
  const isReady = (aiReady || wasOpen) && hasGitHub;
  // Where no AI tool runs, conversations are there to be read.
  const isAllowed = setup || isReady || !thisComputer().runsAi;
  return (
    <>
      {!isAllowed && (
        <Missing
          {...{ aiReady, failed, retry, onSetup }}
          isKnown={aiKnown && (!aiReady || connection !== null)}
        />
      )}
      <div style={{ display: isAllowed ? 'contents' : 'none' }}>{children}</div>
    </>
  );
}

type MissingProps = {
  aiReady: boolean;
  failed: boolean;
  isKnown: boolean;
  retry: () => void;
  onSetup: () => void;
};

function Missing({ aiReady, failed, isKnown, retry, onSetup }: MissingProps) {
  const t = useT();
  const late = lateTool(useAi());
  const withoutAi = late
    ? t('spoken.taskAwaitsAi', { name: late.name })
    : t('onboarding.aiRequired');
  if (aiReady && failed)
    return (
      <Notice
        title={t('onboarding.connectionCheckFailed')}
        text={t('onboarding.connectionCheckRetry')}
        button={t('common.AppTryAgain')}
        onClick={retry}
      />
    );
  if (!isKnown)
    return <Notice className="after-a-moment" title={t('onboarding.checkingConnections')} />;
  return (
    <Notice
      title={t('onboarding.connectAccounts')}
      text={aiReady ? t('onboarding.githubRequired') : withoutAi}
      button={t('settings.AccountSettingsConnections')}
      onClick={onSetup}
    />
  );
}

type NoticeProps = {
  className?: string;
  title: string;
  text?: string;
  button?: string;
  onClick?: () => void;
};

const Notice = ({ className, title, text, button, onClick }: NoticeProps) => (
  <Empty
    role="status"
    className={classes('h-full', className)}
    {...(button && { icon: Plug })}
    {...{ title, text }}
  >
    {button && <Button onClick={onClick}>{button}</Button>}
  </Empty>
);
