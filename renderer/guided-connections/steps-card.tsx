/*
 * Shows the progress of one hosting under its name: the list of steps, then the problem that holds
 * it up, if there is one.
 */
import { Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import type { Progress } from './saved-progress.ts';
import { ConnectionStepList } from './step-list.tsx';

/** How far a hosting is connected, and what keeps it from going on. */
export function ConnectionStepsCard({ name, progress }: { name: string; progress: Progress }) {
  const t = useT();
  const { steps, error } = progress;
  // A label is translated and goes before plain text; with neither, the problem is undefined.
  const problem = error ? t(error) : progress.errorText;
  return (
    <section
      aria-label={t('connections.providerProgress', { provider: name })}
      className="flex flex-col gap-2"
    >
      <p className="text-strong">{t('connections.providerConnection', { provider: name })}</p>
      <ConnectionStepList steps={steps} />
      <Failure text={problem} />
    </section>
  );
}
