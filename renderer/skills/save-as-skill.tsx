import { useState } from 'react';
import { chatRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { tellSkillsChanged } from '../window/index.ts';
import { draftedPackage } from './drafted-package.ts';
import { type DraftedSkill, SkillEditor } from './skill-editor.tsx';

/** Below a conversation in which an agent writes a skill: takes it over into the workspace. */
export function SaveAsSkill({ orgId, chatId }: { orgId: string; chatId: string }) {
  const t = useT();
  const [drafted, setDrafted] = useState<DraftedSkill>();
  const [outcome, setOutcome] = useState<'unfinished' | 'saved'>();

  async function read() {
    setOutcome(undefined);
    const reply = await ask(chatRequests.messages, { org: orgId, chat: chatId }).then(
      ({ messages }) => messages.findLast(({ role }) => role === 'assistant'),
      () => undefined,
    );
    const content = reply && draftedPackage(reply.content);
    if (content) setDrafted({ chatId, replyId: reply.id, content });
    else setOutcome('unfinished');
  }

  return (
    <div className="flex flex-col items-center gap-1 p-1">
      <Button variant="ghost" size="sm" onClick={read}>
        {t('actions.TaskListSaveAsSkill')}
      </Button>
      <Failure
        text={outcome === 'unfinished' && t('actions.TaskListAskTheAssistantForTheFinished')}
      />
      {outcome === 'saved' && <p role="status">{t('actions.TaskListSkillSavedInMySkills')}</p>}
      {drafted && (
        <SkillEditor
          orgId={orgId}
          drafted={drafted}
          onClose={() => setDrafted(undefined)}
          onSaved={() => {
            setDrafted(undefined);
            setOutcome('saved');
            tellSkillsChanged(orgId);
          }}
        />
      )}
    </div>
  );
}
