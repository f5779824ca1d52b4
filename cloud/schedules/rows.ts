import type { Database } from '../database/index.ts';

/** The schedules that people have saved, with the name of the skill or Action that each one runs. */
export const savedScheduleRows = (database: Database) =>
  database
    .selectFrom('schedules')
    .leftJoin('tasks', 'tasks.id', 'task_id')
    .leftJoin('skills', 'skills.id', 'skill_id')
    .leftJoin('skill_versions', (join) =>
      join
        .onRef('skill_versions.skill_id', '=', 'skills.id')
        .onRef('skill_versions.version', '=', 'skills.version'),
    )
    .selectAll('schedules')
    .select(({ fn, val }) => fn.coalesce('skill_versions.name', 'tasks.title', val('')).as('name'))
    .where('schedules.kind', '=', 'saved');
