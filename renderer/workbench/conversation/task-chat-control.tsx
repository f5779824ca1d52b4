import { lazy, Suspense, useEffect, useState } from 'react';
import { type AnswerOf, chatRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { Button } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { useNavigation } from '../../window/index.ts';

type Purpose = AnswerOf<typeof chatRequests.purpose>;

const SaveAsSkill = lazy(async () => ({
  default: (await import('../../skills/index.tsx')).SaveAsSkill,
}));

/** Below a saved conversation: the way to the Action that it belongs to, or to the skill that it writes. */
export function TaskChatControl({ orgId, chatId }: { orgId: string; chatId: string }) {
  const t = useT();
  const { navigate } = useNavigation();
  const [purpose, setPurpose] = useState<Purpose>({});
  useEffect(() => {
    let isWanted = true;
    ask(chatRequests.purpose, { org: orgId, chat: chatId }).then(
      (answer) => isWanted && setPurpose(answer),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [orgId, chatId]);
  const { task, draft } = purpose;
  if (draft)
    return (
      <Suspense>
        <SaveAsSkill key={chatId} orgId={orgId} chatId={chatId} />
      </Suspense>
    );
  if (!task) return null;
  return (
    <Button
      variant="ghost"
      size="sm"
      className="m-1 self-center"
      onClick={() => navigate('actions', task.id)}
    >
      {t('actions.TaskListTaskDetails')}
    </Button>
  );
}
