/*
 * Shows the update notice as a card or as a small docked button, and carries out what the person
 * chooses in it. The update state decides whether there is a notice and what it says; the shared
 * presentation decides which form it takes. Docking and opening go through the store, which
 * renders this again. The placement measures the card against the message fields and may dock it
 * or report that it covers one. When a status bar is there, the docked form is left to it and
 * nothing is drawn here.
 */
import { ChevronUp, Download, Minus } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { UpdateRequest, UpdateState } from '../../shared/bridge/index.ts';
import { Button, classes, Failure, Modal } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { MarkdownText } from '../markdown/index.tsx';
import { useOperation } from '../window/index.ts';
import {
  dockNotice,
  isDocked,
  isQuiet,
  noticeVisible,
  openNotice,
  takeFocus,
  useNoticePresentation,
} from './notice-store.ts';
import { compactText, notesBody, noticeSentence, noticeTitle, progressOf } from './notice-texts.ts';
import { usePlacement } from './placement.ts';
import { updateErrorText } from './texts.ts';
import { useUpdateState } from './use-update-state.ts';

/** An update under way, in the corner of the window. A new version begins with a fresh card. */
export function UpdateToast() {
  const state = useUpdateState();
  return noticeVisible(state) ? <UpdateNotice key={state.version} state={state} /> : null;
}

/**
 * Mounted anew for each version, so open release notes and the failure of a request do not pass to
 * the next one.
 */
function UpdateNotice({ state }: { state: UpdateState & { version: string } }) {
  const t = useT();
  const { version, status, notes } = state;
  const presentation = useNoticePresentation();
  const { statusbars, composerChanges, focus } = presentation;
  const [showsNotes, setShowsNotes] = useState(false);
  const { isBusy, failure, operate } = useOperation();
  const card = useRef<HTMLElement>(null);
  // The same button minimizes the card and opens the docked form, so the focus has one target in
  // both and is kept when the form changes.
  const toggle = useRef<HTMLButtonElement>(null);
  const docked = isDocked(presentation, state);
  // Tells the placement what to do for lack of room: a card that the person opened may stand over
  // a message field, any other is docked unless its notes are open.
  const isOpenedByPerson = presentation.openedVersion === version;
  const isCovering = usePlacement({
    card,
    version,
    isOpen: !docked,
    isOpenedByPerson,
    showsNotes,
    composerChanges,
  });
  // Docking during a download is not stored. Put 2.1.0 away at 40 percent, and it may still come
  // up as a card when it is ready; put it away when ready, and it stays docked after a restart.
  const remembers = !isQuiet(status);

  // takeFocus stands last in each condition because asking uses up the request. With a status bar
  // the request for the indicator is left alone, as this component then draws no button to focus.
  useEffect(() => {
    if (focus === 'card' && !docked && takeFocus('card')) toggle.current?.focus();
    if (focus === 'indicator' && docked && !statusbars && takeFocus('indicator'))
      toggle.current?.focus();
  }, [focus, docked, statusbars]);

  // A card over a message field gives way as soon as the person presses or moves the focus outside
  // it. With the notes open nobody listens, so using them does not dock the notice behind them.
  useEffect(() => {
    if (!isCovering || showsNotes) return;
    const leave = ({ target }: Event) => {
      // The focus is already on its way to where the person went, so docking must not draw it to
      // the indicator.
      if (!card.current?.contains(target as Node))
        dockNotice(version, { movesFocus: false, remembers });
    };
    // Listening in the capture phase also catches events that an element further down keeps from
    // rising. Removal has to pass the same flag, or the listeners would stay.
    document.addEventListener('pointerdown', leave, true);
    document.addEventListener('focusin', leave, true);
    return () => {
      document.removeEventListener('pointerdown', leave, true);
      document.removeEventListener('focusin', leave, true);
    };
  }, [isCovering, showsNotes, version, remembers]);

  // Installing first marks the version as opened, so the card is not docked even if the status
  // turns quiet again. A rejected call is replaced by a translated sentence for operate to handle.
  // Without the bridge the whole chain is skipped and the request ends without an error.
  const request = (action: 'check' | 'install' | 'open-download') =>
    operate(async () => {
      // It stays in view, whatever becomes of the request.
      if (action === 'install') openNotice(version, { movesFocus: false });
      await window.trellane?.updates({ action } satisfies UpdateRequest).catch(() => {
        throw new Error(t('common.UpdateToastTheUpdateCouldNotStartFinish'));
      });
    });

  function onKeyDown(event: KeyboardEvent) {
    // Escape is left to others when there is no card to put away. The notes are a child of this
    // section, so a key pressed in them can rise to here and must not dock the card as well.
    if (event.key !== 'Escape' || docked || showsNotes) return;
    event.stopPropagation();
    dockNotice(version, { remembers });
  }

  // Stands after the hooks, which have to run in the same order in every render, whether or not
  // something is drawn.
  if (docked && statusbars) return null;
  const compact = compactText(state);
  return (
    <section
      ref={card}
      aria-label={t('common.UpdateToastAppUpdate')}
      className={classes('update-notice', docked && 'w-auto')}
      onKeyDown={onKeyDown}
    >
      <p aria-live="polite" aria-atomic="true" className="sr-only">
        {noticeTitle(state)} {t('common.UpdateToastForTrellaneV')}
        {version}.
      </p>
      <Button
        ref={toggle}
        variant="ghost"
        size={docked ? 'sm' : 'icon-sm'}
        aria-expanded={!docked}
        aria-label={
          docked
            ? t('common.UpdateToastShowUpdateDetailsTemplate31', { value1: compact })
            : t('common.UpdateToastMinimizeUpdateNotice')
        }
        onClick={() => (docked ? openNotice(version) : dockNotice(version, { remembers }))}
      >
        {docked ? (
          <>
            <Download />
            {compact}
            <ChevronUp />
          </>
        ) : (
          <Minus />
        )}
      </Button>
      {!docked && (
        <>
          <h2 className="font-semibold text-strong">{noticeTitle(state)}</h2>
          <p>
            {t('common.UpdateToastTrellaneV')}
            {version} {noticeSentence(state)}
          </p>
          {notes && (
            <Button variant="link" className="self-start" onClick={() => setShowsNotes(true)}>
              {t('common.UpdateToastReleaseNotes')}
            </Button>
          )}
          <Progress state={state} />
          <Failure
            text={failure || (status === 'error' ? updateErrorText(state.error) : undefined)}
          />
          {!isQuiet(status) && (
            <footer className="flex justify-end gap-2">
              <Button variant="ghost" onClick={() => dockNotice(version, { remembers })}>
                {t('common.UpdateToastLater')}
              </Button>
              <NoticeAction state={state} isBusy={isBusy} onRequest={request} />
            </footer>
          )}
        </>
      )}
      {showsNotes && (
        <Modal
          title={`${t('common.UpdateToastWhatSNewInTrellaneV')}${version}`}
          onClose={() => setShowsNotes(false)}
        >
          <MarkdownText text={notesBody(notes ?? '')} />
        </Modal>
      )}
    </section>
  );
}

interface NoticeActionProps {
  state: UpdateState;
  isBusy: boolean;
  onRequest: (action: 'check' | 'install' | 'open-download') => void;
}

/** The one thing that can be done about it now. */
function NoticeAction({ state, isBusy, onRequest }: NoticeActionProps) {
  const t = useT();
  // Used only when the status is not quiet, so among the statuses with a notice the default is
  // 'ready'.
  switch (state.status) {
    case 'error':
      return (
        <Button disabled={isBusy} onClick={() => onRequest('check')}>
          {t(isBusy ? 'common.UpdateToastChecking' : 'common.UpdateToastCheckForUpdates')}
        </Button>
      );
    // Without a download address there is nothing to open, so the button stays disabled until one
    // is known.
    case 'manual':
      return (
        <Button disabled={isBusy || !state.downloadUrl} onClick={() => onRequest('open-download')}>
          {t('common.UpdateToastDownloadInstaller')}
        </Button>
      );
    default:
      return (
        <Button disabled={isBusy} onClick={() => onRequest('install')}>
          {t('common.UpdateToastRestartToUpdate')}
        </Button>
      );
  }
}

/**
 * Drawn for the quiet statuses only; the others have a footer with buttons in its place.
 */
function Progress({ state }: { state: UpdateState & { version: string } }) {
  const t = useT();
  if (!isQuiet(state.status)) return null;
  // Preparing has no measure. The bar then gets no value at all, which a browser shows as
  // indeterminate, whereas 0 would look like a download that has not begun.
  const isPreparing = state.status === 'verifying';
  const word = t(isPreparing ? 'common.UpdateToastPreparing' : 'common.UpdateToastDownloading2');
  return (
    <>
      <progress
        max={100}
        className="w-full"
        aria-label={`${word} ${t('common.UpdateToastTrellaneV')}${state.version}`}
        {...(!isPreparing && { value: progressOf(state) })}
      />
      {!isPreparing && (
        <p className="text-muted text-small">
          {t('common.UpdateToastDownloading')} {progressOf(state)}%
        </p>
      )}
    </>
  );
}
