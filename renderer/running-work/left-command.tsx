import { useEffect, useState } from 'react';
import { runningWorkRequests } from '../../shared/cloud/index.ts';
import { ask, useRemote } from '../cloud/index.ts';
import { Alert, AlertDescription, Button, ConfirmDialog } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';

type StopLeftCommandProps = { orgId: string; commands: string[]; onStopped: () => void };

/** Ends commands by which nobody stands any more. */
export function StopLeftCommand({ orgId: org, commands, onStopped }: StopLeftCommandProps) {
  const t = useT();
  const { isBusy, failure, operate } = useOperation();
  const [isAsking, setAsking] = useState(false);
  const stop = () =>
    operate(async () => {
      await ask(runningWorkRequests.stop, { org, body: { commands } });
      setAsking(false);
      onStopped();
    });
  return (
    <>
      <Button variant="outline" size="sm" className="self-start" onClick={() => setAsking(true)}>
        {t('actions.stopLeftCommand')}
      </Button>
      {isAsking && (
        <ConfirmDialog
          title={t('actions.stopLeftCommandTitle')}
          description={t('actions.stopLeftCommandDescription')}
          keep={t('actions.stopLeftCommandKeep')}
          confirm={t('actions.stopLeftCommand')}
          isBusy={isBusy}
          failure={failure}
          onKeep={() => setAsking(false)}
          onConfirm={stop}
        />
      )}
    </>
  );
}

const LOOK_EVERY = 3000;

type LeftCommandsProps = { orgId: string; chatId: string; isAnswering: boolean };

/** Names what a conversation has left running on websites until that ends. */
export function LeftCommands({ orgId, chatId, isAnswering }: LeftCommandsProps) {
  const t = useT();
  const { value, reload } = useRemote(runningWorkRequests.ofChat, { org: orgId, chat: chatId });
  // How a website comes back from its backup is told elsewhere.
  const left = value?.commands.filter(({ isLeft, restores }) => isLeft && !restores) ?? [];
  const isRunning = value?.commands.length !== 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a reply that ends may leave some
  useEffect(() => {
    reload();
    if (!isRunning) return;
    const looking = setInterval(reload, LOOK_EVERY);
    return () => clearInterval(looking);
  }, [isRunning, isAnswering, reload]);
  return left.map(({ id, workspaceId, website, command, mayStop }) => (
    <Alert key={id} role="status">
      <AlertDescription className="flex flex-col gap-2">
        {website
          ? t('chat.commandLeft', { website: website.replace(/^https?:\/\/|\/$/g, '') })
          : t('chat.commandLeftOnServer')}
        {command && <code className="line-clamp-3 wrap-anywhere text-small">{command}</code>}
        {mayStop && <StopLeftCommand orgId={workspaceId} commands={[id]} onStopped={reload} />}
      </AlertDescription>
    </Alert>
  ));
}
