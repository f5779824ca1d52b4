/*
 * Holds one study request in state and carries it out in an effect. The function that the hook
 * returns checks a request and stores it; start then has the cloud admit it, claims the run
 * through begin and only after that starts the study. A mark in session storage, one for each
 * person and run, is looked at before a request is taken and before it is carried out.
 */
import { useEffect, useState } from 'react';
import { chatRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { t } from '../../language/index.ts';
import { type AppActionDetail, usePerson } from '../../window/index.ts';
import { isId } from './destination.ts';

type StudyRequest = Extract<AppActionDetail, { kind: 'study-start' }>;

const mark = (userId: string, runId: string) => `trellane:study-consumed:${userId}:${runId}`;

/** Starts the website study that an agent has asked for, once for each reply, whichever workspace is on screen. */
export function useStudyStart(onNotice: (notice: string) => void) {
  const { id: userId } = usePerson();
  const [request, setRequest] = useState<StudyRequest>();

  // A new onNotice runs this anew and drops the answer of a start under way, so callers need to
  // pass a stable function.
  useEffect(() => {
    if (!request) return;
    const consumed = mark(userId, request.sourceRunId ?? '');
    if (sessionStorage.getItem(consumed)) return;
    let isCurrent = true;
    start(request, {
      userId,
      // The mark comes after the admission, so a refused request may be asked again, but before
      // the study starts, so a failed start is not repeated.
      begin() {
        if (isCurrent) sessionStorage.setItem(consumed, 'consumed');
        return isCurrent;
      },
    }).then((notice) => {
      if (!isCurrent) return;
      if (notice) onNotice(notice);
      setRequest(undefined);
    });
    return () => {
      isCurrent = false;
    };
  }, [request, userId, onNotice]);

  return (asked: StudyRequest) => {
    const { source, siteId, sourceRunId } = asked;
    if (source?.actorId !== userId) return;
    if (![sourceRunId, source.orgId, source.chatId, source.incidentId, siteId].every(isId)) return;
    // The copy is a new object, so the same request asked again still wakes the effect.
    if (!sessionStorage.getItem(mark(userId, sourceRunId ?? ''))) setRequest({ ...asked });
  };
}

/** Answers what the person is told. */
async function start(
  { orgId, siteId, preferred, resume, source }: StudyRequest,
  scope: { userId: string; begin: () => boolean },
): Promise<string | undefined> {
  const study = window.trellaneStudy;
  try {
    const { orgId: org, chatId: chat, incidentId } = source;
    if (!study || source.actorId !== scope.userId) throw new Error('Refused');
    const admitted = await ask(chatRequests.admitToApp, { org, chat, body: { incidentId } });
    const isSame =
      admitted.userId === scope.userId &&
      admitted.chatId === chat &&
      admitted.incidentId === incidentId;
    if (!isSame) throw new Error('Refused');
  } catch {
    return t('common.WorkbenchTheStudyRequestCouldNotStart');
  }
  // A start that was overtaken ends without a notice.
  if (!scope.begin()) return;
  try {
    const { running } = await study.start({ orgId, siteId, selection: preferred, resume });
    return running
      ? t('common.WorkbenchWebsiteStudyStartedOpenItsConversation')
      : t('common.WorkbenchTheStudyConversationIsSavedOpen');
  } catch {
    return t('common.WorkbenchTheStudyStartCouldNotBe');
  }
}
