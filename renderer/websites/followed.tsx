import { useT } from '../language/index.ts';

/** Said wherever somebody gives a person access: to one website, or to all that a hosting or a role brings. */
export function Followed({ isOneWebsite = false }: { isOneWebsite?: boolean }) {
  const t = useT();
  return (
    <p className="text-muted text-small">
      {t(isOneWebsite ? 'common.followedForWebsite' : 'common.followedForWebsites')}
    </p>
  );
}
