import type { ReactNode } from 'react';
import { AddExtension, Failure, Loading } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useExtension } from './use-extension.ts';

type BrowserRequirementProps = { children: ReactNode; required?: boolean };

/** Holds its content back for as long as the browser extension is not connected to the app. */
export function BrowserRequirement({ children, required = true }: BrowserRequirementProps) {
  const t = useT();
  const { isKnown, ready, failed, problem } = useExtension(required);
  if (!required || ready)
    return (
      <>
        <Failure text={required && problem}>
          <AddExtension variant="outline" size="sm" />
        </Failure>
        {children}
      </>
    );
  if (!isKnown) return <Loading>{t('websites.AdmToolsChecking')}</Loading>;
  return (
    <section className="m-auto flex max-w-90 flex-col items-start gap-3 p-6">
      <h2 className="font-semibold text-strong">
        {t('onboarding.BrowserRequirementAddBrowserExtension')}
      </h2>
      <p>{t('onboarding.BrowserRequirementRequiredToConnectYourExistingWebsite')}</p>
      <AddExtension />
      <p role="status" className="text-muted">
        {errorText(problem) ||
          t(
            failed
              ? 'onboarding.BrowserRequirementCouldNotCheckTheBrowserConnection'
              : 'onboarding.BrowserRequirementAlreadyInstalledEnableTheExtensionIn',
          )}
      </p>
    </section>
  );
}
