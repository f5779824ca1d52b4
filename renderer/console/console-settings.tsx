/*
 * Shows the person's email, current workspace and access in a short list, with the interface
 * language above it. It draws before the workspace has loaded, so each fact that depends on the
 * store has a text of its own for that time.
 */
import { PageTop, Section } from '../kit/index.ts';
import { uiLabel, useT } from '../language/index.ts';
import { InterfaceLanguage } from '../settings/index.tsx';
import { usePerson, useStore, useWindowStore } from '../window/index.ts';

/** The person's own settings. Those of the AI and the app are in the app. */
export function ConsoleSettings() {
  const t = useT();
  const { email } = usePerson();
  const { workspaces, workspacesLoaded, orgId, readyOrg, data } = useStore(useWindowStore());
  // `data` is read only once `readyOrg` has caught up with `orgId`. The empty id is ruled out
  // first, since two empty strings would otherwise count as ready.
  const isReady = orgId !== '' && readyOrg === orgId;
  // Stands in for the workspace name: there is none once the list has loaded without a chosen id,
  // otherwise it is still loading.
  const missing = t(
    workspacesLoaded && !orgId ? 'settings.AccountHomeNoWorkspace' : 'settings.AccountHomeLoading',
  );
  const facts = [
    ['settings.AccountHomeEmailAddress', email],
    ['settings.AccountHomeWorkspace', workspaces.find(({ id }) => id === orgId)?.name ?? missing],
    [
      'settings.AccountHomeYourAccess',
      isReady ? (data.shared ? t('settings.AccountHomeSharedResources') : uiLabel(data.role)) : '—',
    ],
  ] as const;
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-6 p-6">
      <PageTop
        title={t('settings.AccountHomeAccountSettings')}
        text={t('settings.AccountHomeYourIdentityAndAccessToThe')}
      />
      <InterfaceLanguage />
      <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-2">
        {facts.map(([label, value]) => (
          <div key={label} className="contents">
            <dt className="text-muted">{t(label)}</dt>
            <dd className="text-strong">{value}</dd>
          </div>
        ))}
      </dl>
      <Section title={t('settings.AccountHomeAIProvidersAndAppUpdates')}>
        <p className="text-muted">{t('settings.AccountHomeOpenSettingsInTheMacApp')}</p>
      </Section>
    </div>
  );
}
