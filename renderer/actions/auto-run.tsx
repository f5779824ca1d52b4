/*
 * Shows a switch for each website, or for the one given, that sets whether suggested tasks run by
 * themselves. The settings come from the service, and a toggle sends the opposite of the loaded
 * state, announces the change to other views and loads the settings again.
 */
import { useId } from 'react';
import {
  actionRequests,
  type WorkflowSetting,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import {
  asActionsChange,
  ask,
  tellActionsChanged,
  tellChanged,
  useRemote,
} from '../cloud/index.ts';
import { Failure, Loading, Switch } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { NoWebsites } from '../websites/index.ts';
import { useOperation, useWorkspace } from '../window/index.ts';
import { Beforehand } from './beforehand.tsx';

/** Whether what agents suggest for a website runs by itself. */
export function AutoRunSettings({ siteId }: { siteId: string | undefined }) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  // The siteId goes into the query only when there is one; otherwise the settings of the whole
  // workspace are asked for.
  const { value, error, reload } = useRemote(
    actionRequests.list,
    { org: orgId, query: { agentSources: '1', only: 'settings', ...(siteId && { siteId }) } },
    asActionsChange,
  );
  const { isBusy, failure, operate } = useOperation();
  const noteId = useId();
  // Empty until the settings have loaded, so no switch shows the default as if it were the saved
  // state.
  const sites = value ? data.sites.filter(({ id }) => !siteId || id === siteId) : [];
  const settingOf = (id: string): WorkflowSetting | undefined =>
    value?.settings.find(({ site_id }) => site_id === id);

  const toggle = (site: string) =>
    operate(async () => {
      // A website without a setting counts as on, just as its switch shows it. Its first toggle
      // therefore sends execute false with revision 0, while a setting that is off at revision 3
      // sends execute true with revision 3.
      const { execute = true, revision = 0 } = settingOf(site) ?? {};
      const body = { execute: !execute, revision };
      await ask(actionRequests.setExecution, { org: orgId, site, body });
      // Reached only once the service has accepted the change; a failed request announces nothing.
      tellActionsChanged(orgId);
      // Skills and agents say whether what they find goes live at once.
      tellChanged(workspaceRequests.snapshot, { org: orgId });
      // The next toggle takes its state and revision from what this loads.
      await reload();
    });

  // Loading shows only while there is neither a value nor an error. An error disables the switches
  // and offers a retry.
  return (
    <section aria-label={t('actions.TaskListWebsiteAutoRunSettings')} className="action-list">
      <p id={noteId} hidden>
        {t('actions.TaskListAutomaticallyApproveAgentSuggestionsOnThe')}
      </p>
      <Beforehand siteIds={sites.map(({ id }) => id)} />
      <ul className="action-rows">
        {sites.map(({ id, name }) => (
          <li key={id}>
            <span className="min-w-0 truncate text-strong">{name}</span>
            <span className="text-muted">{t('actions.TaskListAutoRunTasks')}</span>
            <Switch
              aria-label={t('common.TaskListAutoRunTasksForTemplate55', { value1: name })}
              aria-describedby={noteId}
              checked={settingOf(id)?.execute ?? true}
              disabled={isBusy || error !== undefined}
              onCheckedChange={() => toggle(id)}
            />
          </li>
        ))}
      </ul>
      <Failure text={failure} />
      <Failure text={error} retry={reload} />
      {!value && !error && <Loading>{t('actions.TaskListLoadingAutoRunSettings')}</Loading>}
      {!data.sites.length && <NoWebsites text={t('actions.TaskListAddAWebsiteToManageAuto')} />}
    </section>
  );
}
