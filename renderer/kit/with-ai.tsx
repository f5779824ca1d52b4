import type { ReactNode } from 'react';
import { useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';

/** What needs an AI tool of this computer. Where none can run, a sentence says so in its place. */
export function WithAi({ children }: { children?: ReactNode }) {
  const t = useT();
  return thisComputer().runsAi ? children : <p role="status">{t('chat.NoAiOnThisSystem')}</p>;
}
