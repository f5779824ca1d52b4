import { Construction } from 'lucide-react';
import { Empty, EmptyHeader, EmptyMedia, EmptyTitle } from './kit/index.ts';
import { useLocale } from './language/index.ts';

/** Stands where a screen will come. This file goes with the last of them. */
export function NotBuilt({ screen }: { screen: string }) {
  const sentence = {
    en: `${screen} is not built yet.`,
    uk: 'Цієї частини Trellane ще немає.',
  }[useLocale()];
  return (
    <Empty className="h-full">
      <EmptyHeader>
        <EmptyMedia variant="icon">
          <Construction />
        </EmptyMedia>
        <EmptyTitle>{sentence}</EmptyTitle>
      </EmptyHeader>
    </Empty>
  );
}
