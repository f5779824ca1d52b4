import type { ReactNode } from 'react';
import { ownedCopy } from '../language/index.ts';
import type { CatalogueEntry } from './catalogue.ts';

/** What every connector's page begins with; its badges and buttons stand beside it. */
export function Heading({
  connector,
  children,
}: {
  connector: CatalogueEntry;
  children?: ReactNode;
}) {
  const { name, icon: Icon, category } = connector;
  return (
    <header className="flex flex-wrap items-center gap-3">
      <Icon aria-hidden />
      <h2 tabIndex={-1} className="font-semibold text-strong text-title">
        {name}
      </h2>
      <span className="me-auto text-muted">{ownedCopy(category)}</span>
      {children}
    </header>
  );
}
