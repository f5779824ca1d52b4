import { Construction } from 'lucide-react';
import { Empty, EmptyHeader, EmptyMedia, EmptyTitle } from './kit/index.ts';

/** Stands where a screen will come. This file goes with the last of them. */
export const NotBuilt = ({ screen }: { screen: string }) => (
  <Empty className="h-full">
    <EmptyHeader>
      <EmptyMedia variant="icon">
        <Construction />
      </EmptyMedia>
      <EmptyTitle>{screen} is not built yet.</EmptyTitle>
    </EmptyHeader>
  </Empty>
);
