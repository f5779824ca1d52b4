import { useT } from '../language/index.ts';

/** Stands in the place of the workspace's own things for a person who was given single websites of it. */
export function MembersOnly({ className = '' }: { className?: string }) {
  const t = useT();
  return <p className={`text-muted ${className}`}>{t('common.membersOnly')}</p>;
}
