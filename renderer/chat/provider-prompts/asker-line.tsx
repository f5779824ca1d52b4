import type { Asker } from '../../../shared/runs/index.ts';
import { useT } from '../../language/index.ts';

/** Names the website and the conversation or Action whose AI asks: several can work at once. */
export function AskerLine({ asker }: { asker: Asker | undefined }) {
  const t = useT();
  if (!asker) return null;
  const { website = t('common.InspectorGeneralWorkspace'), title } = asker;
  return <span className="block text-text">{title ? `${website} · ${title}` : website}</span>;
}
