import { Plug } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { LabelKey } from '../../../shared/texts/index.ts';
import { canWrite, lateTool } from '../../chat/index.tsx';
import { useAccountConnections } from '../../github/index.tsx';
import { Button, Empty } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { thisComputer } from '../../this-computer/index.ts';
import { useAi } from '../../window/index.ts';

type ChatSetupGateProps = {
  /** A setup page shows the conversation; there it helps to connect the rest. */
  setup: boolean;
  onSetup: () => void;
  children: ReactNode;
};

/**
 * Keeps a conversation out of sight, but alive, while no AI tool or no GitHub account is connected. Until that is known
 * it is there to be read, and its field waits.
 */
export function ChatSetupGate({ setup, onSetup, children }: ChatSetupGateProps) {
  const ai = useAi();
  const { connection, failed, retry } = useAccountConnections();
  const hasAi = ai.providers.some(canWrite);
  const [wasOpen, setWasOpen] = useState(false);
  if (hasAi && connection?.connected && !wasOpen) setWasOpen(true);
  // Who loses their AI on the way reads why where their message stands.
  const lacksAi = ai.isKnown && !hasAi && !wasOpen && !lateTool(ai);
  const lacksGitHub = ai.isKnown && (connection ? !connection.connected : failed);
  // Where no AI tool runs, conversations are there to be read.
  const isClosed = (lacksAi || lacksGitHub) && !setup && thisComputer().runsAi;
  return (
    <>
      {isClosed &&
        (lacksAi || connection ? (
          <Notice
            title="onboarding.connectAccounts"
            text={lacksAi ? 'onboarding.aiRequired' : 'onboarding.githubRequired'}
            button="settings.AccountSettingsConnections"
            onClick={onSetup}
          />
        ) : (
          <Notice
            title="onboarding.connectionCheckFailed"
            text="onboarding.connectionCheckRetry"
            button="common.AppTryAgain"
            onClick={retry}
          />
        ))}
      <div style={{ display: isClosed ? 'none' : 'contents' }}>{children}</div>
    </>
  );
}

type NoticeProps = Record<'title' | 'text' | 'button', LabelKey> & { onClick: () => void };

function Notice({ title, text, button, onClick }: NoticeProps) {
  const t = useT();
  return (
    <Empty role="status" className="h-full" icon={Plug} title={t(title)} text={t(text)}>
      <Button onClick={onClick}>{t(button)}</Button>
    </Empty>
  );
}
