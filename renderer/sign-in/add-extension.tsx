import { useState } from 'react';
import { release } from '../../shared/extension-release.ts';
import { detectRegistrationExtension } from '../browser-extension/index.ts';
import { Button } from '../kit/index.ts';
import { useLocale, useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';
import { AuthFrame } from './auth-frame.tsx';

/** Goes when the store has the extension. */
const STEPS = {
  en: [
    'Download the extension and unpack it into a folder that will stay.',
    'In Chrome, open chrome://extensions, turn on Developer mode, choose Load unpacked, and select that folder.',
    'Open Browser Bridge from Chrome’s toolbar and choose Enable browser connection.',
  ],
  uk: [
    'Завантажте розширення й розпакуйте його в папку, яка залишиться на місці.',
    'У Chrome відкрийте chrome://extensions, увімкніть режим розробника, виберіть «Завантажити розпаковане розширення» і вкажіть цю папку.',
    'Відкрийте Browser Bridge на панелі інструментів Chrome і натисніть «Увімкнути підключення браузера».',
  ],
};

/** The cloud service's page on which a person adds the extension to the browser that they are in. */
export function AddExtension() {
  const t = useT();
  const locale = useLocale();
  const [notice, setNotice] = useState('');
  const { isBusy, operate } = useOperation();

  const check = () =>
    operate(async () => {
      setNotice(t('common.RegistrationSetupCheckingYourExtension'));
      const found = await detectRegistrationExtension();
      setNotice(
        t(
          found
            ? 'common.RegistrationSetupExtensionDetected'
            : 'common.RegistrationSetupEnableTheBrightfenBrowserBridgeIn',
        ),
      );
    });

  return (
    <AuthFrame title={t('common.RegistrationSetupAddBrowserExtension')}>
      <p>{t('common.RegistrationSetupRequiredToConnectYourExistingWebsite')}</p>
      <ol className="flex list-decimal flex-col gap-2 pl-5">
        {STEPS[locale].map((step) => (
          <li key={step}>{step}</li>
        ))}
      </ol>
      <Button asChild>
        <a href={release.path}>{t('common.RegistrationSetupAddExtension')}</a>
      </Button>
      <Button variant="outline" disabled={isBusy} onClick={check}>
        {t('common.RegistrationSetupAlreadyInstalledCheckExtension')}
      </Button>
      <p role="status" className="text-muted">
        {notice}
      </p>
    </AuthFrame>
  );
}
