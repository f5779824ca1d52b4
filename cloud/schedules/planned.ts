import type { z } from 'zod';
import type { scheduleRequests } from '../../shared/cloud/index.ts';
import { afterOneInterval } from '../base/recurrence.ts';
import { type Database, transaction } from '../database/index.ts';
import { requireTarget } from './saved.ts';

type Planned = z.output<typeof scheduleRequests.plan.body>;

/** Plans the same review for each of the websites. All wait until somebody gives them a computer and a model. */
export const planReviews = (
  database: Database,
  { workspaceId, userId }: { workspaceId: string; userId: string },
  { skillId, siteIds, cadence, timezone }: Planned,
) =>
  transaction(database, async (open) => {
    const target = { kind: 'skill', id: skillId } as const;
    const first = afterOneInterval({ cadence, timezone, interval_hours: null }, new Date());
    for (const siteId of new Set(siteIds)) {
      await requireTarget(open, { workspaceId, siteId, target });
      await open
        .insertInto('schedules')
        .values({
          workspace_id: workspaceId,
          site_id: siteId,
          kind: 'saved',
          skill_id: skillId,
          cadence,
          timezone,
          starts_at: first,
          next_due: first,
          status: 'paused',
          user_id: userId,
          selection: JSON.stringify(null),
        })
        .execute();
    }
  });
