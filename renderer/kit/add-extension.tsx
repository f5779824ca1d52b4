import type { ComponentProps } from 'react';
import { registrationExtensionUrl } from '../../shared/extension-release.ts';
import { useT } from '../language/index.ts';
import { Button } from './button.tsx';

/** Leads to the page where a person adds the extension to their browser. */
export function AddExtension(props: Pick<ComponentProps<typeof Button>, 'variant' | 'size'>) {
  const t = useT();
  return (
    <Button asChild {...props}>
      <a href={registrationExtensionUrl} target="_blank" rel="noopener noreferrer">
        {t('onboarding.BrowserRequirementAddExtension')}
      </a>
    </Button>
  );
}
