import type { CloudCall } from '../cloud-call/index.ts';
import { optionalContext } from '../optional-context/index.ts';
import { chatProject, type ProjectRun } from '../workspaces/index.ts';
import { keepProjectRunAlive } from './keep-alive.ts';

export interface WebsiteAccess {
  /** Nothing when the cloud did not admit the access in time: the reply then goes on without it. */
  project: ProjectRun | undefined;
  /** Gives the access back; called again it does nothing. */
  close(): void;
}

/** A reply's access to the website of its conversation, renewed while the reply runs. */
export async function openWebsiteAccess(options: {
  api: CloudCall;
  orgId: string;
  chat: { id: string; site_id: string | null };
  incidentId: string;
  signal: AbortSignal;
  lost: (message: string) => void;
}): Promise<WebsiteAccess> {
  const { api, orgId, chat, incidentId, signal, lost } = options;
  const runs = `/api/workspaces/${orgId}/project-runs`;
  const end = (id: string) => void api(`${runs}/${id}`, 'DELETE').catch(() => {});

  // Not bound to the reply's cancellation: an access that is granted late has to be given back.
  const create: typeof api = async (path, method, body) => {
    const answer = await api(path, method, { ...(body as object), incidentId });
    const { id } = Object(answer) as { id?: unknown };
    if (typeof id === 'string') granted = id;
    return answer;
  };
  let granted: string | undefined;
  let expected = true;
  const project = await optionalContext(async (late) => {
    try {
      return (await chatProject(create, orgId, chat.id, chat)) ?? undefined;
    } catch (error) {
      if (granted) end(granted);
      throw error;
    } finally {
      if ((late.aborted || !expected) && granted) end(granted);
    }
  }, signal).finally(() => {
    expected = false;
  });
  if (!project) return { project, close() {} };

  const stopRenewal = keepProjectRunAlive({
    renew: () => api(`${runs}/${project.id}/renew`, 'POST', {}, undefined, signal),
    signal,
    lost,
  });
  let closed = false;
  return {
    project,
    close() {
      if (closed) return;
      closed = true;
      stopRenewal();
      end(project.id);
    },
  };
}
