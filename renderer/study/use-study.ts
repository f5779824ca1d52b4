/*
 * Polls a website's Study progress from the cloud and the state of its chat from the desktop
 * bridge, and offers the actions to start, stop and show it. Each read puts both answers into
 * state together, and refreshes the workspace when the site's study revision has moved on.
 * Starting puts the new conversation into state at once, without waiting for the next read.
 * Answers that arrive after the component has gone, or after the polled site has changed, are
 * dropped.
 */
import { useEffect, useRef, useState } from 'react';
import { type StudyProgress, studyRequests, type Website } from '../../shared/cloud/index.ts';
import type { AiSelection } from '../../shared/runs/index.ts';
import { ask, isSaidAbove } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { useStepChats } from '../setup-chats/index.ts';
import {
  openChat,
  useLoad,
  useOperation,
  usePerson,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { studyStartError } from './study-status.ts';

/**
 * Milliseconds between the end of one read and the start of the next, so a slow answer stretches
 * the interval and polled reads do not pile up.
 */
const READ_EVERY = 2500;

type Conversation = { chatId: string; title: string; running: boolean };

export type Study = ReturnType<typeof useStudy>;

/** How far a website's Study is, and its conversation on this computer. */
export function useStudy(site: Website, isSetup: boolean) {
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const { id: userId } = usePerson();
  const stepChats = useStepChats();
  // Undefined where the desktop app does not provide it. Progress can still be read then, but
  // start does nothing and there is no conversation.
  const bridge = window.trellaneStudy;
  const place = { org: orgId, site: site.id };
  const [progress, setProgress] = useState<StudyProgress>();
  const [conversation, setConversation] = useState<Conversation>();
  // The message of a failed read. Empty text means there is nothing to report, and a successful
  // read clears it.
  const [unread, setUnread] = useState('');
  const { isBusy: isStarting, failure, setFailure, operate } = useOperation();
  /** The last revision for which the workspace was read. */
  const known = useRef(site.study_revision);
  // Set to true inside the effect and not just at creation, because React may run the cleanup and
  // then the effect again on the same component.
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  // Polling passes its own isWanted, which also ends when the site changes. A read by hand merely
  // checks that the component is still there.
  async function read(isWanted = () => isShown.current) {
    try {
      const next = await ask(studyRequests.progress, place);
      // A failing bridge counts as having no conversation, so that progress from the cloud is
      // still shown.
      const live = await bridge?.status(orgId, site.id).catch(() => null);
      if (!isWanted()) return;
      setConversation(live ?? undefined);
      setProgress(next);
      setUnread('');
      const { study_revision } = next.site;
      if (study_revision && study_revision !== known.current) {
        await store.refresh({ silent: true });
        // Noted only after the refresh has succeeded. If it throws, the old revision stays and the
        // next read tries again.
        known.current = study_revision;
      }
    } catch (reason) {
      // Stays silent when isSaidAbove answers true, and otherwise prefers the error's own message
      // to the general text.
      if (!(await isSaidAbove()) && isWanted())
        setUnread(messageOf(reason) || t('websites.WebsiteStudyCouldNotLoadStudyProgress'));
    }
  }
  useLoad(async (isWanted) => {
    while (isWanted()) {
      await read(isWanted);
      await new Promise((resolve) => setTimeout(resolve, READ_EVERY));
    }
  }, `${orgId} ${site.id}`);

  const chatId = conversation?.chatId;
  const report = stepChats?.report;
  useEffect(() => {
    if (chatId) report?.('study', chatId);
  }, [report, chatId]);

  // Inside the setup's step chats the conversation opens there, and elsewhere as a chat of the
  // workspace. isAskedFor is false when a start opens it without a click on the chat itself.
  function show({ chatId: id, title }: Conversation, isAskedFor = true) {
    if (stepChats) stepChats.show(id, isAskedFor);
    else openChat(orgId, { id, title, site_id: site.id, user_id: userId, created_at: '' });
  }

  return {
    progress,
    conversation,
    isStarting,
    isRunning: isStarting || (conversation?.running ?? false),
    unread,
    readAgain: () => read(),
    failure,
    hasBridge: bridge !== undefined,
    show,
    start: ({ provider, model }: AiSelection, how: { resume: boolean; update: boolean }) =>
      operate(async () => {
        if (!bridge) return;
        try {
          // During setup the site has to be enrolled before the bridge is asked to start. If that
          // fails, nothing is started.
          if (isSetup) await ask(studyRequests.enroll, place);
          const begun = await bridge.start({
            orgId,
            siteId: site.id,
            selection: { provider, model },
            ...how,
          });
          setConversation(begun);
          await store.refresh({ silent: true });
          // Whoever has gone elsewhere meanwhile stays there.
          if (isShown.current) show(begun, false);
        } catch (reason) {
          throw new Error(studyStartError(reason, data.sites, site.id));
        }
      }),
    // Leaves the conversation in state untouched, so it counts as running until a later read says
    // otherwise. An earlier failure is cleared first.
    async stop() {
      setFailure('');
      await bridge
        ?.stop(orgId, site.id)
        .catch((reason) =>
          setFailure(messageOf(reason) || t('websites.WebsiteStudyTheStudyCouldNotStop')),
        );
    },
  };
}

/**
 * Gives empty text for anything that is not an Error, so callers can add their own wording with
 * ||.
 */
const messageOf = (reason: unknown) => (reason instanceof Error ? reason.message : '');
