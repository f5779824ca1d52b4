import { useEffect, useState } from 'react';
import { chatRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { t } from '../../language/index.ts';
import { type AppActionDetail, usePerson, useWorkspace } from '../../window/index.ts';
import { isId } from './destination.ts';

type StudyRequest = Extract<AppActionDetail, { kind: 'study-start' }>;

const mark = (userId: string, runId: string) => `trellane:study-consumed:${userId}:${runId}`;

/** Starts the website study that an agent has asked for, once for each reply. */
export function useStudyStart(onNotice: (notice: string) => void) {
  const { id: userId } = usePerson();
  const { orgId, ready } = useWorkspace();
  const [request, setRequest] = useState<StudyRequest>();

  useEffect(() => {
    if (!request || !ready) return;
    const consumed = mark(userId, request.sourceRunId ?? '');
    if (sessionStorage.getItem(consumed)) return;
    let isCurrent = true;
    start(request, {
      userId,
      orgId,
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
  }, [request, ready, userId, orgId, onNotice]);

  return (asked: StudyRequest) => {
    const { source, siteId, sourceRunId } = asked;
    if (source?.actorId !== userId || source.orgId !== orgId) return;
    if (![sourceRunId, source.chatId, source.incidentId, siteId].every(isId)) return;
    if (!sessionStorage.getItem(mark(userId, sourceRunId ?? ''))) setRequest({ ...asked });
  };
}

/** Answers what the person is told. */
async function start(
  { orgId, siteId, preferred, resume, source }: StudyRequest,
  scope: { userId: string; orgId: string; begin: () => boolean },
): Promise<string | undefined> {
  const study = window.trellaneStudy;
  try {
    const { orgId: org, chatId: chat, incidentId } = source;
    if (!study || source.actorId !== scope.userId || org !== scope.orgId)
      throw new Error('Refused');
    const admitted = await ask(chatRequests.admitToApp, { org, chat, body: { incidentId } });
    const isSame =
      admitted.userId === scope.userId &&
      admitted.chatId === chat &&
      admitted.incidentId === incidentId;
    if (!isSame) throw new Error('Refused');
  } catch {
    return t('common.WorkbenchTheStudyRequestCouldNotStart');
  }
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
