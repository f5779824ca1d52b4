/*
 * Takes a picked route from the button, through a confirmation, to a setup that the person's AI
 * carries out, and shows where that stands. The button only makes an operation id, which opens the
 * confirmation. Proceed sends that id with the picked route and its revision to `control.start`.
 * From then on `control` decides the view: a pending setup shows its progress with the ways to
 * continue or cancel it, and an active one shows the route in force with its conversation.
 */
import { Fragment, type ReactNode, useState } from 'react';
import { stagingRoute } from '../../shared/cloud/index.ts';
import { BusyText, Button, Failure, WithAi } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { OnboardingConversation, useStepChats } from '../setup-chats/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { LeftDraft, PrimaryAction, useAi } from '../window/index.ts';
import { routeLabel } from './routes.ts';
import { SetupState } from './setup-state.tsx';
import type { WebsiteDelivery } from './use-delivery.ts';

/**
 * `before` is only the sentence beside the button. It disables nothing, so a caller with a
 * condition to meet has to set `isDisabled` as well.
 */
interface DeliverySetupProps {
  delivery: WebsiteDelivery;
  isDisabled: boolean;
  /** What has to be done before, in a sentence. */
  before?: string | false;
  /** The page has room for the setup's conversation, where there is no list of them beside it. */
  showsConversation?: boolean;
}

/** Has the person's AI set up the picked route, in a conversation. */
export function DeliverySetup({
  delivery,
  isDisabled,
  before,
  showsConversation = true,
}: DeliverySetupProps) {
  const t = useT();
  const { selection, isAwaited } = useAi();
  // The conversation shows where step chats are provided, even if the page itself asked for none.
  const shows = useStepChats() !== undefined || showsConversation;
  const { active, control } = delivery;
  const { view, setup, isPending, isBusy, isAvailable, failure } = control;
  /** Made once for each confirmation: a start that is tried again is the same one. */
  const [operationId, setOperationId] = useState<string>();
  // Whatever its start has answered, the setup is there: the next confirmation is another one.
  if (operationId && setup?.id === operationId) setOperationId(undefined);
  // A pending setup hides the confirmation even while an id is still held, so the question and the
  // progress never show together.
  const isConfirming = operationId !== undefined && !isPending;
  /** Where a route counts already, the main button leads on. */
  const ActionPlace = delivery.route.selected ? Fragment : PrimaryAction;
  // Proceed waits until a running recommendation is over, though the confirmation can already be
  // open.
  const isRecommending = view?.recommendation?.running ?? false;
  // Takes anything that has a mode, so the active route, the setup's target and the picked route
  // are all named alike.
  const nameOf = (target: { mode: Parameters<typeof routeLabel>[0] }) => t(routeLabel(target.mode));
  // Goes by the setup's own target and not by what is picked now, because the conversation belongs
  // to the route it was begun for.
  const setupStep = stagingRoute(setup?.target.mode) ? 'staging' : 'workflow';
  // Stays falsy until the setup has a chat, so the places that render it need no check of their
  // own.
  const conversation = shows && setup?.chatId && (
    <OnboardingConversation chatId={setup.chatId} step={setupStep} />
  );

  // A successful start drops the id, which closes the confirmation. A failed one keeps it, so
  // pressing Proceed again repeats the same operation instead of beginning a second.
  async function proceed() {
    if (!operationId) return;
    // The target and the revision come from the same `delivery`, so the start says which state of
    // the settings the person's choice was made against.
    const { picked: target, revision } = delivery;
    if (await control.start({ operationId, revision, target })) setOperationId(undefined);
    // The settings may have changed, which the person then reads beside their own.
    else await delivery.reload();
  }

  return (
    <div className="flex flex-col items-start gap-3 [&>*]:max-w-full">
      <Failure text={failure} />
      {!selection && !isAwaited && isAvailable && (
        <WithAi>
          <p role="status">{t('actions.WorkflowSetupChatConnectYourAIAndChooseA')}</p>
        </WithAi>
      )}
      {!isAvailable && (
        <p role="status">{t('actions.WorkflowSetupChatOpenTrellaneOnYourComputerTo')}</p>
      )}
      {isPending && setup && (
        <>
          {active && <Active>{nameOf(active)}</Active>}
          <SetupState control={control}>
            <p role="status" className="text-strong">
              {t(
                view?.running
                  ? 'actions.WorkflowSetupChatSettingUp'
                  : control.missing.length
                    ? 'actions.setupNotReady'
                    : 'actions.WorkflowSetupChatSetupPending',
              )}{' '}
              {nameOf(setup.target)}.
            </p>
          </SetupState>
          {!setup.owned && (
            <p>
              {t(
                setup.elsewhere
                  ? 'actions.setupBegunElsewhere'
                  : 'actions.WorkflowSetupChatContinueOnTheAccountAndComputer',
              )}
            </p>
          )}
          {(setup.owned || setup.elsewhere) && !view?.running && (
            <div className="flex flex-wrap gap-2">
              <Button disabled={isBusy || isDisabled || !selection} onClick={control.resume}>
                {t('actions.WorkflowSetupChatContinueSetup')}
              </Button>
              <Button variant="outline" disabled={isBusy || isDisabled} onClick={control.cancel}>
                {t('actions.WorkflowSetupChatCancelWorkflowChange')}
              </Button>
            </div>
          )}
          {conversation}
        </>
      )}
      {isConfirming && (
        <fieldset ref={intoView} className="source-card" disabled={isBusy}>
          <legend className="sr-only">{t('actions.WorkflowSetupChatConfirmWorkflowSetup')}</legend>
          <p className="text-strong">{question()}</p>
          <p>{t('actions.WorkflowSetupChatAnAIAgentWillPrepareThe')}</p>
          {isRecommending && <p role="status">{t('actions.WorkflowSetupChatRecommending')}</p>}
          <div className="flex gap-2">
            <Button disabled={isDisabled || !selection || isRecommending} onClick={proceed}>
              <BusyText
                busy={isBusy}
                idle={t('actions.WorkflowSetupChatProceed')}
                working={t('actions.WorkflowSetupChatStarting')}
              />
            </Button>
            <Button
              variant="outline"
              onClick={() => {
                // Dropping the id means that opening the confirmation again makes a new one. The
                // failure is shown outside the fieldset and would stay on the page if it weren't
                // cleared here too. What was picked is left as it is.
                setOperationId(undefined);
                control.forgetFailure();
              }}
            >
              {t('actions.WorkflowSetupChatBack')}
            </Button>
          </div>
        </fieldset>
      )}
      {!isPending && !isConfirming && thisComputer().runsAi && (
        <ActionPlace>
          <Button
            disabled={isDisabled || !view || !isAvailable || isBusy}
            onClick={() => setOperationId(crypto.randomUUID())}
          >
            {t('actions.WorkflowSetupChatSetUpWorkflow')}
          </Button>
          {before && <span className="text-muted">{before}</span>}
        </ActionPlace>
      )}
      {!isPending && delivery.isEditing && <LeftDraft draft={delivery.draft} isOpen />}
      {shows &&
        delivery.recommends &&
        view?.recommendation &&
        !isPending &&
        setup?.state !== 'active' && (
          <OnboardingConversation chatId={view.recommendation.chatId} step="workflow" />
        )}
      {setup?.state === 'active' && !isConfirming && (
        <>
          <Active>{nameOf(setup.target)}</Active>
          {conversation}
        </>
      )}
    </div>
  );

  // Words the confirmation by comparing the active route with the picked one. With none active it
  // asks about setting up. With `production` active and `staging` picked it names both, the old
  // one first.
  function question() {
    const wanted = nameOf(delivery.picked);
    if (!active) return t('common.WorkflowSetupChatSetUpTemplate60', { value1: wanted });
    // Only the modes are compared. The same mode with other instructions or another staging
    // website is therefore asked about as a check, not as a change.
    if (active.mode === delivery.picked.mode)
      return t('common.WorkflowSetupChatCheckAgainTemplate', { value1: wanted });
    const change = { value1: nameOf(active), value2: wanted };
    return t('common.WorkflowSetupChatChangeFromTemplate59', change);
  }
}

/** It is longer than the button in whose place it stands. */
const intoView = (place: HTMLElement | null) => place?.scrollIntoView({ block: 'center' });

/**
 * Adds the full stop itself, so callers pass the bare route name.
 */
function Active({ children }: { children: ReactNode }) {
  const t = useT();
  return (
    <p>
      {t('actions.WorkflowSetupChatActiveWorkflow')} {children}.
    </p>
  );
}
