import { useState } from 'react';
import type { ActionFields, WorkflowTask } from '../../shared/cloud/index.ts';
import type { TaskProposal } from '../chat/index.tsx';
import { Button, Section, Textarea } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { MarkdownText } from '../markdown/index.tsx';
import { editableTask, taskNames } from './task.ts';

type TaskDetailsProps = {
  task: WorkflowTask;
  draft: ActionFields | undefined;
  proposal: TaskProposal | undefined;
  isLocked: boolean;
  onEdit: (changes: Partial<ActionFields>) => void;
  onSave: () => void;
  onDiscard: () => void;
  onApply: (proposal: TaskProposal) => void;
};

/** What an Action is to do, as it is and as somebody proposes it. */
export function TaskDetails(props: TaskDetailsProps) {
  const { task, draft, proposal, isLocked, onEdit, onSave, onDiscard, onApply } = props;
  const t = useT();
  const [isPreview, setPreview] = useState(true);
  const { details, acceptance, risks, title } = draft ?? task;
  const isFixed = isLocked || !editableTask(task);
  return (
    <div className="flex flex-col gap-4 pt-3">
      {proposal && (
        <Proposal
          task={task}
          proposal={proposal}
          disabled={isFixed || draft !== undefined}
          onApply={() => onApply(proposal)}
        />
      )}
      <Section
        title={t('actions.TaskPageTaskDetails')}
        actions={
          <Button
            variant="ghost"
            size="sm"
            aria-pressed={!isPreview}
            disabled={isFixed}
            onClick={() => setPreview(!isPreview)}
          >
            {t(isPreview ? 'actions.TaskPageEditDetails' : 'actions.TaskPageDoneEditing')}
          </Button>
        }
      >
        {isPreview ? (
          <MarkdownText text={details} />
        ) : (
          <Textarea
            rows={5}
            maxLength={12_000}
            aria-label={t('actions.TaskPageTaskDetails')}
            disabled={isFixed}
            value={details}
            onChange={(event) => onEdit({ details: event.target.value })}
          />
        )}
      </Section>
      {(
        [
          ['acceptance', 'actions.TaskPageAcceptanceCriteria', acceptance, 6000],
          ['risks', 'actions.TaskPageRisks2', risks, 4000],
        ] as const
      ).map(([name, label, text, longest]) => (
        <Section key={name} title={t(label)}>
          {isPreview ? (
            <MarkdownText text={text || t('actions.TaskPageNotSpecified')} />
          ) : (
            <Textarea
              rows={4}
              maxLength={longest}
              aria-label={t(label)}
              disabled={isFixed}
              value={text}
              onChange={(event) => onEdit({ [name]: event.target.value })}
            />
          )}
        </Section>
      ))}
      {draft && !isPreview && (
        <div className="flex gap-2">
          <Button disabled={isLocked || !title.trim()} onClick={onSave}>
            {t('actions.TaskPageSaveChanges')}
          </Button>
          <Button variant="outline" disabled={isLocked} onClick={onDiscard}>
            {t('actions.TaskPageDiscardEdits')}
          </Button>
        </div>
      )}
    </div>
  );
}

type ProposalProps = {
  task: WorkflowTask;
  proposal: TaskProposal;
  disabled: boolean;
  onApply: () => void;
};

function Proposal({ task, proposal, disabled, onApply }: ProposalProps) {
  const t = useT();
  const isCurrent = proposal.revision === task.revision;
  return (
    <Section
      className="task-proposal"
      title={t(
        isCurrent
          ? 'actions.TaskPageProposedTaskUpdate'
          : 'actions.TaskPageEarlierProposalTaskHasSinceChanged',
      )}
    >
      <Button className="self-start" disabled={disabled || !isCurrent} onClick={onApply}>
        {t('actions.TaskPageApplyTaskUpdate')}
      </Button>
      {!isCurrent && <p className="text-muted">{t('actions.TaskPageTheTaskChangedAskForAn')}</p>}
      <h3 className="font-semibold text-strong">{proposal.title}</h3>
      <MarkdownText text={proposal.details} />
      <p>
        {t('actions.TaskPagePriority2')} {taskNames(proposal.priority)}
      </p>
      <p className="whitespace-pre-wrap">
        {t('actions.TaskPageAcceptance')} {proposal.acceptance}
      </p>
      <p className="whitespace-pre-wrap">
        {t('actions.TaskPageRisks')} {proposal.risks}
      </p>
    </Section>
  );
}
