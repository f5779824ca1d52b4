/*
 * Asks the person to decide on one permission that an AI tool wants. The buttons come from the
 * choices in the request, and those that allow something stay disabled until the subject has been
 * seen, which PermissionToRead reports through onSight. Each button and the closing of the dialog
 * answer through the same useAnswer, whose busy state blocks the buttons meanwhile.
 */
import { useId, useState } from 'react';
import { beginningOf } from '../../../shared/excerpt.ts';
import type { Asker, PermissionChoiceId, ProviderPermission } from '../../../shared/runs/index.ts';
import type { LabelKey } from '../../../shared/texts/index.ts';
import { Button, LongText, Modal } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { AskerLine } from './asker-line.tsx';
import { PermissionToRead, permissionSentence } from './permission-to-read.tsx';
import { useAnswer } from './respond.ts';
import { visibleText } from './visible-text.ts';

/** What the AI says of its request never pushes the request itself off the screen. */
const LONGEST_SAID = 300;

/**
 * Can be pressed before the subject was read: refusing needs no reading.
 */
const REFUSALS: readonly PermissionChoiceId[] = ['deny', 'stop'];

/**
 * Typed as a full Record, so a new choice id doesn't compile until it has a label here.
 */
const choiceLabels: Record<PermissionChoiceId, LabelKey> = {
  allow: 'chat.ProviderPermissionAllow',
  'allow-session': 'chat.ProviderPermissionAllowSession',
  'allow-remember': 'chat.ProviderPermissionAllowRemember',
  'allow-auto': 'chat.ProviderPermissionAllowAuto',
  deny: 'chat.ProviderPermissionDeny',
  stop: 'chat.ProviderPermissionStop',
};

type PermissionFormProps = {
  id: string;
  asker?: Asker;
  permission: ProviderPermission;
  dismiss: () => void;
};

export function PermissionForm({ id, asker, permission, dismiss }: PermissionFormProps) {
  const t = useT();
  // Buttons send approved: true with the choice as decision, even for "deny" and "stop"; the
  // decision carries the refusal. Closing the dialog without a choice sends approved: false.
  const { busy, answer } = useAnswer(id, dismiss);
  const [isOpen, setOpen] = useState(false);
  // Ties the button to the text it opens, for screen readers. The text stays mounted and is merely
  // hidden, so that the id always has its element.
  const details = useId();
  const [isSeen, setSeen] = useState(false);
  const { provider, said, subject, detail, choices } = permission;
  // A permission without a subject has nothing to be seen, so it must count as read or it could
  // never be allowed.
  const isRead = isSeen || !subject.length;
  return (
    <Modal
      title={t('chat.ProviderPermissionRequested')}
      description={
        <>
          <AskerLine asker={asker} />
          {permissionSentence(permission)}
        </>
      }
      busy={busy}
      opensByItself
      onClose={() => answer({ approved: false })}
      footer={choices.map((choice) => (
        <Button
          key={choice.id}
          variant={choice.id === 'allow' ? 'default' : 'secondary'}
          disabled={busy || !(isRead || REFUSALS.includes(choice.id))}
          onClick={() => answer({ approved: true, answers: { decision: choice.id } })}
        >
          {t(choiceLabels[choice.id])}
        </Button>
      ))}
    >
      <PermissionToRead subject={subject} onSight={setSeen} />
      {said && (
        <p className="wrap-anywhere text-muted">
          {t('chat.PermissionSaid', { provider, words: visibleText(shortened(said)) })}
        </p>
      )}
      {detail && (
        <>
          <Button
            variant="link"
            className="self-start"
            aria-expanded={isOpen}
            aria-controls={details}
            onClick={() => setOpen(!isOpen)}
          >
            {t(
              isOpen ? 'chat.ProviderPermissionHideDetails' : 'chat.ProviderPermissionShowDetails',
            )}
          </Button>
          <LongText
            id={details}
            hidden={!isOpen}
            className="max-h-60 overflow-auto rounded-md bg-side p-3"
          >
            {detail}
          </LongText>
        </>
      )}
      {choices.some((choice) => choice.id === 'allow-session') && (
        <p className="text-muted text-small">{t('chat.ProviderPermissionSessionScope')}</p>
      )}
    </Modal>
  );
}

/**
 * Exactly 300 characters stay whole; from 301 on the text is cut and gets an ellipsis. This
 * happens before visibleText, so the limit applies to the words as the AI sent them.
 */
const shortened = (words: string) =>
  words.length > LONGEST_SAID ? `${beginningOf(words, LONGEST_SAID)}…` : words;
