import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';

/** A person says that a WordPress is their website, although it names another address. */
export function ThisWebsite({ onPress }: { onPress: () => void }) {
  const t = useT();
  return (
    <Button variant="outline" size="sm" onClick={onPress}>
      {t('websites.itIsThisWebsite')}
    </Button>
  );
}
