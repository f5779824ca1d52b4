import { useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';

/** Where nobody can connect an ADM Tools account, it is missing from the choice, and `entry` stands for its server. */
export function AdmToolsInstead({ entry }: { entry: string }) {
  const t = useT();
  if (thisComputer().hasExtension) return null;
  return <p className="text-muted text-small">{t('websites.AdmToolsInstead', { entry })}</p>;
}
