/*
 * Lets a person write a message to support, attach files and diagnostic logs, send it and follow
 * what became of it. useSupportDraft holds the draft and the state of its delivery, and
 * useSupportSubmissions lists what was sent earlier. ContactSupport compares the two and swaps the
 * form for a confirmation once the request is queued or sent. SupportForm keeps only the state of
 * its preview and passes every edit back to the draft. After an attempt the fields are locked, and
 * the send button becomes a retry.
 */
import { type FormEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { supportAttachmentTypes, supportCategories } from '../../shared/cloud/index.ts';
import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { useSupportSubmissions } from '../cloud/index.ts';
import { Button, Failure, FileField, PageTop, TextareaField, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { DiagnosticsPreview } from './diagnostics-preview.tsx';
import type { KeptDraft } from './kept-draft.ts';
import { DeliveredMessage, RecentSubmissions } from './submissions.tsx';
import { useSupportDraft } from './use-support-draft.ts';

/** Where a person writes to support, and sees what became of it. */
export function ContactSupport({ email, kept }: { email: string; kept: KeptDraft | undefined }) {
  const t = useT();
  const submissions = useSupportSubmissions();
  // The form, the list of submissions and the confirmation share this one draft, so a reset or a
  // take-back in one of them shows in the others.
  const support = useSupportDraft(email, kept);
  const { delivery } = support;
  // Lets the effect below call the latest takeBack without running again whenever that function
  // changes.
  const takeBack = useEffectEvent(support.takeBack);
  // Either false or the id of the queued request, when the submissions list that same request as
  // kept. Having the id itself, and not just true, gives the effect both its argument and its
  // dependency.
  const refused =
    delivery.kind === 'queued' &&
    submissions.some(({ id, isKept }) => isKept && id === delivery.request.requestId) &&
    delivery.request.requestId;
  // Depends on the id alone, so new lists of submissions that still contain the same request do
  // not take it back again.
  useEffect(() => {
    if (refused) takeBack(refused);
  }, [refused]);
  // Once there is a request, its id goes into the subject of the email, so that a message sent
  // that way can be matched to it.
  const request = delivery.kind === 'none' ? '' : ` · Request ${delivery.request.requestId}`;
  // Encoded because the subject contains spaces and a middle dot, and an id could hold characters
  // such as & that would end the parameter early.
  const subject = encodeURIComponent(`Trellane support${request}`);
  // Earlier submissions can be taken back only while the draft is empty and no delivery is open.
  // Otherwise the list gets no handler for it.
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-4 p-6">
      <PageTop
        title={t('support.ContactSupportHowCanWeHelp')}
        text={t('support.ContactSupportReportABugShareAnIdea')}
      />
      <RecentSubmissions
        submissions={submissions}
        onTakeBack={support.isEmpty && delivery.kind !== 'open' ? support.takeBack : undefined}
      />
      {delivery.kind === 'queued' || delivery.kind === 'sent' ? (
        <DeliveredMessage
          delivery={delivery}
          submissions={submissions}
          onWriteAnother={support.reset}
        />
      ) : (
        <SupportForm {...support} />
      )}
      <a
        className="self-start"
        href={`mailto:${SUPPORT_ADDRESS}?subject=${subject}`}
        target="_blank"
        rel="noopener noreferrer"
      >
        {t('support.ContactSupportEmailUs')}
      </a>
    </div>
  );
}

/**
 * Shown for as long as the request is neither queued nor sent, which includes an attempt whose
 * outcome is open. It takes the whole result of useSupportDraft as its props, so a new field there
 * is available here without another type. The send button asks for more than the required field
 * does: a message of spaces alone would satisfy the browser, but trims to nothing and leaves the
 * button disabled.
 */
function SupportForm({
  draft,
  isKept,
  delivery,
  busy,
  error,
  change,
  attach,
  detach,
  readDiagnostics,
  send,
}: ReturnType<typeof useSupportDraft>) {
  const t = useT();
  // Opened only when readDiagnostics answers true, and shown only if the draft holds diagnostics.
  // Reading the logs does not attach them: withDiagnostics turns true when the person confirms in
  // the preview.
  const [isPreviewOpen, setPreviewOpen] = useState(false);
  // Handed to the preview so that it can return the focus here when it closes.
  const logsButton = useRef<HTMLButtonElement>(null);
  const { attachments, diagnostics, withDiagnostics } = draft;
  // Also true while the outcome of a delivery is unknown, when the request id is shown for
  // reference.
  const isAttempted = delivery.kind !== 'none';
  // Locks the fields and the log buttons while busy and after any attempt, so a retry cannot carry
  // words edited here since. The send button looks at busy alone, or a retry would be impossible.
  const isFixed = busy !== undefined || isAttempted;

  // Without preventDefault the browser would submit the form itself and load the page anew.
  function submit(event: FormEvent) {
    event.preventDefault();
    send();
  }

  return (
    <form className="flex max-w-150 flex-col gap-4" onSubmit={submit}>
      <fieldset disabled={isFixed} className="flex min-w-0 flex-col gap-4">
        <TextField
          label={t('support.ContactSupportYourEmail')}
          type="email"
          autoComplete="email"
          required
          maxLength={254}
          value={draft.email}
          onChange={({ target }) => change({ email: target.value })}
        />
        <TextareaField
          label={t('support.ContactSupportMessage')}
          placeholder={t('support.ContactSupportTellUsWhatSGoingOn')}
          rows={7}
          className="min-h-40"
          required
          maxLength={10_000}
          value={draft.message}
          onChange={({ target }) => change({ message: target.value })}
        />
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that is seen */}
        <div
          role="group"
          aria-label={t('support.ContactSupportMessageCategory')}
          className="flex flex-wrap gap-2"
        >
          {supportCategories.map((category) => (
            <Button
              key={category}
              size="sm"
              variant={category === draft.category ? 'secondary' : 'outline'}
              aria-pressed={category === draft.category}
              onClick={() => change({ category })}
            >
              {t(`support.category_${category}`)}
            </Button>
          ))}
        </div>
        <div className="flex flex-col gap-1">
          <FileField
            label={t('support.ContactSupportAttachFiles')}
            multiple
            accept={supportAttachmentTypes.join()}
            onChange={({ target }) => {
              // Copied into an array first, because clearing the input's value below also empties
              // its list of files.
              const files = [...(target.files ?? [])];
              // So that the same file can be chosen again.
              target.value = '';
              // Closing the file picker without a choice can leave an empty list, which is not
              // worth a call.
              if (files.length) attach(files);
            }}
          />
          <p className="text-muted text-small">{t('support.ContactSupportPNGJPEGOrTextUpTo')}</p>
          <p className="text-muted text-small">
            {t('support.ContactSupportOnlyAttachFilesYouWantTo')}
          </p>
          <ul>
            {attachments.map((held) => (
              <li key={held.id} className="flex items-center gap-2">
                <span className="min-w-0 truncate">{held.name}</span>
                <Button variant="ghost" size="sm" onClick={() => detach(held)}>
                  {t('common.ContactSupportRemoveTemplate62', { value1: held.name })}
                </Button>
              </li>
            ))}
          </ul>
        </div>
      </fieldset>
      {!isKept && (
        <p role="status" className="text-small text-warn">
          {t('support.messageNotKept')}
        </p>
      )}
      <Failure text={error} />
      {isAttempted && !busy && (
        <p className="wrap-anywhere text-muted text-small">
          {t('support.ContactSupportRequest')} {delivery.request.requestId}
          {t('support.ContactSupportKeepThisReferenceIfDeliveryRemains')}
        </p>
      )}
      <div className="flex flex-wrap gap-2">
        <Button
          ref={logsButton}
          variant="outline"
          disabled={isFixed}
          onClick={async () => setPreviewOpen(await readDiagnostics())}
        >
          {t(
            busy === 'preparing'
              ? 'support.ContactSupportPreparing'
              : withDiagnostics
                ? 'support.ContactSupportReviewAttachedLogs'
                : 'support.ContactSupportSendLogs',
          )}
        </Button>
        {withDiagnostics && !isAttempted && (
          <Button
            variant="ghost"
            disabled={isFixed}
            onClick={() => change({ withDiagnostics: false })}
          >
            {t('support.ContactSupportRemoveLogs')}
          </Button>
        )}
        <Button
          type="submit"
          className="ms-auto"
          disabled={busy !== undefined || !draft.message.trim()}
        >
          {t(
            busy === 'sending'
              ? 'support.ContactSupportSending'
              : isAttempted
                ? 'support.ContactSupportRetryRequest'
                : 'support.ContactSupportSendMessage',
          )}
        </Button>
      </div>
      {isPreviewOpen && diagnostics && (
        <DiagnosticsPreview
          diagnostics={diagnostics}
          onAttach={() => change({ withDiagnostics: true })}
          onClose={() => setPreviewOpen(false)}
          returnFocus={() => logsButton.current}
        />
      )}
    </form>
  );
}
