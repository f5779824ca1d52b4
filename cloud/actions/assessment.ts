import type { ActionSource } from '../../shared/cloud/index.ts';
import type { AiSelection } from '../../shared/runs/index.ts';
import type { Database } from '../database/index.ts';
import { recordEvent } from './tasks.ts';

export interface AssessmentOrder {
  workspaceId: string;
  siteId: string;
  title: string;
  source: ActionSource;
  /** Whose computer does it, with whose AI account. */
  userId: string;
  deviceId: string;
  selection: AiSelection;
}

/** Has a skill or agent look at the website. It changes nothing there; what it finds becomes proposed Actions. */
export async function assess(open: Database, order: AssessmentOrder): Promise<string> {
  const task = await open
    .insertInto('tasks')
    .values({
      workspace_id: order.workspaceId,
      site_id: order.siteId,
      title: order.title.slice(0, 200),
      status: 'queued',
      phase: 'generate',
      origin: 'agent',
      source: JSON.stringify(order.source),
      selection: JSON.stringify(order.selection),
      waiting: true,
      user_id: order.userId,
      device_id: order.deviceId,
      queued_at: new Date(),
    })
    .returningAll()
    .executeTakeFirstOrThrow();
  await recordEvent(open, task, { kind: 'generated' });
  return task.id;
}
