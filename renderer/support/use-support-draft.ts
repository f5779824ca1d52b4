import { useEffectEvent, useState } from 'react';
import {
  MOST_ATTACHMENTS,
  type SupportMessage,
  type supportCategories,
  supportRequests,
} from '../../shared/cloud/index.ts';
import { parsed } from '../../shared/parsed.ts';
import type { SupportDiagnostics } from '../../shared/support-diagnostics.ts';
import { collectSupportDiagnostics } from '../diagnostics/index.ts';
import { t } from '../language/index.ts';
import { useDraft, useOperation } from '../window/index.ts';
import type { KeptDraft } from './kept-draft.ts';
import { readRefused, SupportDeliveryError, submitSupport } from './submit-support.ts';
import { type HeldAttachment, heldAgain, readSupportFiles } from './support-files.ts';

export type SupportCategory = (typeof supportCategories)[number];

type Words = {
  email: string;
  category: SupportCategory;
  message: string;
  /** As the person has seen them. */
  diagnostics: SupportDiagnostics | undefined;
  /** They are sent along. */
  withDiagnostics: boolean;
};

/** Kept apart from the words, as they may be too large for that. */
type Files = {
  attachments: readonly HeldAttachment[];
  /** Of its first try, while nobody knows whether it has arrived. */
  requestId: string | undefined;
};

/** What became of a message. While its outcome is open, it is sent again and again as it was the first time. */
export type Delivery =
  | { kind: 'none' }
  | { kind: 'open'; request: SupportMessage }
  | { kind: 'queued'; request: SupportMessage }
  | { kind: 'sent'; request: SupportMessage; reference: string };

const nothingWritten = { message: '', diagnostics: undefined, withDiagnostics: false };
/** The service has read the message and not taken it: the next one may say something else. */
const REFUSALS = [400, 401, 403, 413, 429];

/** A message to support from its first word to its reference. */
export function useSupportDraft(email: string, kept: KeptDraft | undefined) {
  const [hasWords, setHasWords] = useState(true);
  const [hasFiles, setHasFiles] = useState(true);
  const words = useDraft<Words>(
    'support',
    () => ({ email, category: 'question', ...nothingWritten }),
    kept?.words,
    setHasWords,
  );
  const files = useDraft<Files>(
    'support files',
    () => ({ attachments: [], requestId: undefined }),
    kept?.files,
    setHasFiles,
  );
  const draft = { ...words.fields, ...files.fields };
  const { attachments } = draft;
  function discard() {
    words.discard();
    files.discard();
  }
  /** The form may be gone once its message has arrived. What it was left with goes, too, and nothing newer. */
  const forgetSent = useEffectEvent(discard);
  const [delivery, setDelivery] = useState<Delivery>(() =>
    // Words that are gone have arrived.
    draft.requestId && draft.message
      ? { kind: 'open', request: requestOf(draft, draft.requestId) }
      : { kind: 'none' },
  );
  const [step, setStep] = useState<'sending' | 'preparing'>();
  const { isBusy, failure, setFailure, operate } = useOperation();

  /** Answers whether it could be done. */
  async function prepare(read: () => Promise<void>, sentence: (reason: string) => string) {
    let isDone = false;
    await operate(async () => {
      setStep('preparing');
      await read().catch((reason) => {
        throw new Error(sentence(reason instanceof Error ? reason.message : ''));
      });
      isDone = true;
    });
    return isDone;
  }

  return {
    draft,
    /** It is there again after the window has ended. */
    isKept: hasWords && hasFiles,
    delivery,
    busy: isBusy ? step : undefined,
    error: failure,
    change: words.edit,

    attach: (chosen: readonly File[]) =>
      prepare(
        async () => {
          if (attachments.length + chosen.length > MOST_ATTACHMENTS)
            throw new Error(t('support.ContactSupportChooseUpToThreeAttachments'));
          files.edit({ attachments: [...attachments, ...(await readSupportFiles(chosen))] });
        },
        (reason) => reason || t('support.ContactSupportCouldNotReadTheAttachments'),
      ),

    detach: (held: HeldAttachment) =>
      files.edit({ attachments: attachments.filter((other) => other !== held) }),

    /** Takes the diagnostics of this moment, for the person to look at. */
    readDiagnostics: () =>
      prepare(
        async () => words.edit({ diagnostics: await collectSupportDiagnostics() }),
        () => t('support.ContactSupportDiagnosticsCouldNotBePreparedYou'),
      ),

    async send() {
      if (!draft.message.trim()) return;
      const request =
        delivery.kind === 'open' ? delivery.request : requestOf(draft, crypto.randomUUID());
      await operate(async () => {
        // What waits for the service is refused only when nobody looks any more.
        if (delivery.kind === 'none') parsed(supportRequests.submit.body, request);
        setStep('sending');
        setDelivery({ kind: 'open', request });
        files.edit({ requestId: request.requestId });
        try {
          const answer = await submitSupport(request);
          setDelivery(
            answer.status === 'pending'
              ? { kind: 'queued', request }
              : { kind: 'sent', request, reference: answer.reference },
          );
          forgetSent();
        } catch (reason) {
          if (isRefusal(reason)) {
            setDelivery({ kind: 'none' });
            files.edit({ requestId: undefined });
          }
          throw new Error(sentenceOf(reason, kept?.endsWithApp()));
        }
      });
    },

    /** Nothing stands in the form that would be lost by another message. */
    isEmpty: !draft.message.trim() && !attachments.length,

    /** A refused message stands in the form again, with the reason. */
    takeBack: (id: string) =>
      operate(async () => {
        const { message, reason } = await readRefused(id);
        const { email, category, message: text, diagnostics } = message;
        words.edit({
          ...{ email, category, message: text },
          diagnostics: diagnostics as SupportDiagnostics | undefined,
          withDiagnostics: diagnostics !== undefined,
        });
        files.edit({ attachments: heldAgain(message.attachments) });
        setDelivery({ kind: 'none' });
        throw new Error(reason);
      }),

    reset() {
      discard();
      setDelivery({ kind: 'none' });
      setFailure('');
    },
  };
}

const requestOf = (draft: Words & Files, requestId: string): SupportMessage => ({
  requestId,
  email: draft.email.trim(),
  message: draft.message.trim(),
  category: draft.category,
  attachments: draft.attachments.map(({ attachment }) => attachment),
  ...(draft.withDiagnostics && { diagnostics: draft.diagnostics }),
});

const isRefusal = (failure: unknown) =>
  failure instanceof SupportDeliveryError && REFUSALS.includes(failure.status ?? 0);

function sentenceOf(failure: unknown, endsWithApp = false) {
  if (!(failure instanceof SupportDeliveryError))
    return t(
      endsWithApp
        ? 'support.ContactSupportNotConfirmedUntilQuit'
        : 'support.ContactSupportWeCouldNotConfirmDeliveryYour',
    );
  const { message, reference } = failure;
  return reference
    ? message + t('common.ContactSupportReferenceTemplate61', { value1: reference })
    : message;
}
