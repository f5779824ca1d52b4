import { useEffect, useEffectEvent } from 'react';
import { ACTION_FIELDS, type ActionFields, type WorkflowTask } from '../../shared/cloud/index.ts';
import { useDraft } from '../window/index.ts';
import { fields } from './task.ts';

type Changes = Partial<ActionFields>;
type Kept = {
  typed?: Changes;
  /** What the Action said when the first of them was typed. */
  begunOn?: Changes;
};

const unlike = (changes: Changes, task: ActionFields) =>
  ACTION_FIELDS.filter((name) => changes[name] !== undefined && changes[name] !== task[name]);

/** What a person has typed in an Action and not saved. It lies on top of the newest version, field by field. */
export function useTaskDraft(orgId: string, task: WorkflowTask | undefined, taskId: string) {
  const { edit, ...kept } = useDraft<Kept>(`action:${orgId}:${taskId}`, () => ({}));
  const { typed = {}, begunOn = {} } = kept.fields;
  const names = task ? unlike(typed, task) : [];
  const changes: Changes = Object.fromEntries(names.map((name) => [name, typed[name]]));

  // What the Action says already is saved, whoever has heard of it.
  const isSaved = task !== undefined && names.length === 0 && Object.keys(typed).length > 0;
  const forget = useEffectEvent(kept.discard);
  useEffect(() => {
    if (isSaved) forget();
  }, [isSaved]);

  return {
    changes,
    /** The whole Action as it would be saved; none where nothing was typed. */
    draft: task && names.length ? { ...fields(task), ...changes } : undefined,
    /** Somebody else has changed the same fields since they were typed in. */
    collides: task !== undefined && names.some((name) => begunOn[name] !== task[name]),
    edit: (next: Changes) =>
      task &&
      edit((latest) => ({
        typed: { ...latest.typed, ...next },
        begunOn: latest.begunOn ?? fields(task),
      })),
    discard: kept.discard,
  };
}

/** How a change without an answer stands to the Action as it is now: said by it, fit to go on top, or in its way. */
export function afterFailure(changes: Changes, before: ActionFields, newest: ActionFields) {
  const open = unlike(changes, newest);
  if (!open.length)
    return ACTION_FIELDS.some((name) => changes[name] !== undefined) ? 'saved' : 'collides';
  return open.every((name) => newest[name] === before[name]) ? 'apart' : 'collides';
}
