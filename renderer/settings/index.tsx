import { AiConnections } from '../chat/index.tsx';
import { PageTop, Tabs, TabsContent, TabsList, TabsTrigger } from '../kit/index.ts';
import { uiLabel, useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { UpdatesPanel } from '../updates/index.ts';
import { useAi, useWorkspace } from '../window/index.ts';
import { DeviceSwitch } from './device-switch.tsx';
import { GitHubConnectionPanel } from './github-connection.tsx';
import { InterfaceLanguage } from './interface-language.tsx';
import { LearningConsentSetting } from './learning-consent-setting.tsx';

export { InterfaceLanguage } from './interface-language.tsx';

/** What a person sets for themselves and for this computer. */
export function AccountSettings() {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { providers, refreshProvider } = useAi();
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-4 p-6">
      <PageTop title={t('settings.AccountSettingsSettings')} />
      <Tabs defaultValue="connections">
        <TabsList variant="line" aria-label={t('settings.AccountSettingsSettingsSections')}>
          <TabsTrigger value="general">{t('settings.general')}</TabsTrigger>
          <TabsTrigger value="connections">{t('settings.AccountSettingsConnections')}</TabsTrigger>
          <TabsTrigger value="updates">{t('settings.AccountSettingsAppUpdates')}</TabsTrigger>
          <TabsTrigger value="access">{t('settings.AccountSettingsWorkspaceAccess')}</TabsTrigger>
          <TabsTrigger value="privacy">{t('settings.AccountSettingsPrivacy')}</TabsTrigger>
        </TabsList>
        <TabsContent value="general">
          <InterfaceLanguage />
        </TabsContent>
        <TabsContent value="connections" className="flex flex-col gap-3">
          <AiConnections providers={providers} refresh={refreshProvider} />
          {thisComputer().runsAi && (
            <DeviceSwitch
              setting="autoPermissions"
              title="settings.AutoPermissionsTitle"
              note="settings.AutoPermissionsNote"
            />
          )}
          <DeviceSwitch
            setting="brightfenOnly"
            title="settings.BrightfenOnlyBrightfenOnlyOnThisMac"
            note="settings.BrightfenOnlyChatsOnThisMacLeaveOut"
            isOffered={thisComputer().isolatesAi}
          />
          <GitHubConnectionPanel />
        </TabsContent>
        <TabsContent value="updates">
          <UpdatesPanel orgId={orgId} />
        </TabsContent>
        <TabsContent value="access">
          <section
            aria-label={t('settings.AccountSettingsWorkspaceAccess')}
            className="settings-row"
          >
            <span className="flex-1">{t('settings.AccountSettingsYourRole')}</span>
            <span className="text-strong first-letter:uppercase">{uiLabel(data.role)}</span>
          </section>
        </TabsContent>
        <TabsContent value="privacy">
          <LearningConsentSetting />
        </TabsContent>
      </Tabs>
    </div>
  );
}
