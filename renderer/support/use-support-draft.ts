import { useState } from 'react';
import {
  MOST_ATTACHMENTS,
  type SupportMessage,
  type supportCategories,
} from '../../shared/cloud/index.ts';
import type { SupportDiagnostics } from '../../shared/support-diagnostics.ts';
import { collectSupportDiagnostics } from '../diagnostics/index.ts';
import { t } from '../language/index.ts';
import { useDraft } from '../window/index.ts';
import { SupportDeliveryError, submitSupport } from './submit-support.ts';
import { type HeldAttachment, readSupportFiles } from './support-files.ts';

export type SupportCategory = (typeof supportCategories)[number];

type Draft = {
  email: string;
  category: SupportCategory;
  message: string;
  attachments: readonly HeldAttachment[];
  /** As the person has seen them. */
  diagnostics: SupportDiagnostics | undefined;
  /** They are sent along. */
  withDiagnostics: boolean;
  /** Of its first try, while nobody knows whether it has arrived. */
  requestId: string | undefined;
};

/** What became of a message. While its outcome is open, it is sent again and again as it was the first time. */
export type Delivery =
  | { kind: 'none' }
  | { kind: 'open'; request: SupportMessage }
  | { kind: 'queued'; request: SupportMessage }
  | { kind: 'sent'; request: SupportMessage; reference: string };

const nothingWritten = {
  message: '',
  attachments: [],
  diagnostics: undefined,
  withDiagnostics: false,
  requestId: undefined,
};
/** The service has read the message and not taken it: the next one may say something else. */
const REFUSALS = [400, 401, 403, 413, 429];

/** A message to support from its first word to its reference. */
export function useSupportDraft(email: string) {
  const {
    fields: draft,
    edit: change,
    discard,
  } = useDraft<Draft>('support', () => ({ email, category: 'question', ...nothingWritten }), {
    // The app stores nothing of it in the clear.
    onDisk: !window.trellane,
  });
  const [delivery, setDelivery] = useState<Delivery>(() =>
    draft.requestId
      ? { kind: 'open', request: requestOf(draft, draft.requestId) }
      : { kind: 'none' },
  );
  const [busy, setBusy] = useState<'sending' | 'preparing'>();
  const [error, setError] = useState('');

  /** Answers whether it could be done. */
  async function prepare(
    read: () => Promise<Partial<Draft>>,
    sentence: (reason: string) => string,
  ) {
    setBusy('preparing');
    setError('');
    try {
      change(await read());
      return true;
    } catch (failure) {
      setError(sentence(failure instanceof Error ? failure.message : ''));
      return false;
    } finally {
      setBusy(undefined);
    }
  }

  return {
    draft,
    delivery,
    busy,
    error,
    change,

    attach: (files: readonly File[]) =>
      prepare(
        async () => {
          const held = draft.attachments;
          if (held.length + files.length > MOST_ATTACHMENTS)
            throw new Error(t('support.ContactSupportChooseUpToThreeAttachments'));
          return { attachments: [...held, ...(await readSupportFiles(files))] };
        },
        (reason) => reason || t('support.ContactSupportCouldNotReadTheAttachments'),
      ),

    /** Takes the diagnostics of this moment, for the person to look at. */
    readDiagnostics: () =>
      prepare(
        async () => ({
          diagnostics: await collectSupportDiagnostics(),
        }),
        () => t('support.ContactSupportDiagnosticsCouldNotBePreparedYou'),
      ),

    async send() {
      if (busy || !draft.message.trim()) return;
      const requestId = draft.requestId ?? crypto.randomUUID();
      const request = delivery.kind === 'open' ? delivery.request : requestOf(draft, requestId);
      setBusy('sending');
      setError('');
      setDelivery({ kind: 'open', request });
      change({ requestId });
      try {
        const answer = await submitSupport(request);
        setDelivery(
          answer.status === 'pending'
            ? { kind: 'queued', request }
            : { kind: 'sent', request, reference: answer.reference },
        );
        discard();
      } catch (failure) {
        setError(sentenceOf(failure));
        if (isRefusal(failure)) {
          setDelivery({ kind: 'none' });
          change({ requestId: undefined });
        }
      }
      setBusy(undefined);
    },

    reset() {
      discard();
      setDelivery({ kind: 'none' });
      setError('');
    },
  };
}

const requestOf = (draft: Draft, requestId: string): SupportMessage => ({
  requestId,
  email: draft.email.trim(),
  message: draft.message.trim(),
  category: draft.category,
  attachments: draft.attachments.map(({ attachment }) => attachment),
  ...(draft.withDiagnostics && { diagnostics: draft.diagnostics }),
});

const isRefusal = (failure: unknown) =>
  failure instanceof SupportDeliveryError && REFUSALS.includes(failure.status ?? 0);

function sentenceOf(failure: unknown) {
  if (!(failure instanceof SupportDeliveryError))
    return t('support.ContactSupportWeCouldNotConfirmDeliveryYour');
  const { message, reference } = failure;
  return reference
    ? message + t('common.ContactSupportReferenceTemplate61', { value1: reference })
    : message;
}
