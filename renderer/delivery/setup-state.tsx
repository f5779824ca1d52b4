import type { ReactNode } from 'react';
import { Alert, AlertDescription, Button } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useStepChats } from '../setup-chats/index.ts';
import type { WebsiteDelivery } from './use-delivery.ts';

type SetupStateProps = Pick<WebsiteDelivery, 'control'> & {
  /** How far it is, in a sentence. */
  children: ReactNode;
};

/** How far a setup is, what it lacks, and the way to its conversation where that may be folded beside the page. */
export function SetupState({ control, children }: SetupStateProps) {
  const t = useT();
  const stepChats = useStepChats();
  const { setup, isPending, missing } = control;
  const chatId = isPending && setup?.chatId;
  return (
    <>
      <div className="flex flex-wrap items-center gap-x-2 empty:hidden">
        {children}
        {stepChats && chatId && (
          <Button variant="link" onClick={() => stepChats.show(chatId)}>
            {t('actions.openSetupChat')}
          </Button>
        )}
      </div>
      {missing.length > 0 && (
        <Alert variant="destructive">
          <AlertDescription>
            {missing.map((observation) => (
              <p key={observation}>{ownedCopy(observation)}</p>
            ))}
          </AlertDescription>
        </Alert>
      )}
    </>
  );
}
