import { type ReactNode, useEffect, useState } from 'react';
import { Button } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { registrationExtensionUrl } from './address.ts';

const ASK_EVERY = 2000;

type BrowserRequirementProps = { children: ReactNode; required?: boolean };

/** Holds its content back for as long as the browser extension is not connected to the app. */
export function BrowserRequirement({ children, required = true }: BrowserRequirementProps) {
  const t = useT();
  const [{ ready, failed, problem }, setConnection] = useState({
    ready: false,
    failed: false,
    problem: '',
  });

  useEffect(() => {
    if (!required || !window.trellane) return;
    const { registration } = window.trellane;
    let shown = true;
    const ask = async () => {
      const connection = await registration('extension').then(
        (answer) => {
          const { ready, problem } = Object(answer) as { ready?: unknown; problem?: unknown };
          return { ready: ready === true, failed: false, problem: String(problem ?? '') };
        },
        () => ({ ready: false, failed: true, problem: '' }),
      );
      if (shown) setConnection(connection);
    };
    void ask();
    const timer = setInterval(ask, ASK_EVERY);
    return () => {
      shown = false;
      clearInterval(timer);
    };
  }, [required]);

  if (!required || ready) return children;
  return (
    <section className="m-auto flex max-w-90 flex-col items-start gap-3 p-6">
      <h2 className="font-semibold text-strong text-title">
        {t('onboarding.BrowserRequirementAddBrowserExtension')}
      </h2>
      <p>{t('onboarding.BrowserRequirementRequiredToConnectYourExistingWebsite')}</p>
      <Button asChild>
        <a href={registrationExtensionUrl} target="_blank" rel="noopener noreferrer">
          {t('onboarding.BrowserRequirementAddExtension')}
        </a>
      </Button>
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
