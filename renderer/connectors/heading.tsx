/*
 * Turns a catalogue entry into the top of a page, with the name as title, the category as text and
 * a link back to the list of connectors.
 */
import type { ReactNode } from 'react';
import { PageTop } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import type { CatalogueEntry } from './catalogue.ts';
import { ConnectorLink } from './connector-link.tsx';

/** What every connector's page begins with; its badges and buttons stand beside it. */
export function Heading({
  connector,
  children,
}: {
  connector: CatalogueEntry;
  children?: ReactNode;
}) {
  const t = useT();
  // The icon gets a capital letter because JSX takes a lowercase tag for a plain HTML element.
  const { name, icon: Icon, category } = connector;
  return (
    <PageTop
      parent={<ConnectorLink>{t('connections.ConnectorsPanelConnectors')}</ConnectorLink>}
      icon={<Icon aria-hidden />}
      title={name}
      text={ownedCopy(category)}
    >
      {children}
    </PageTop>
  );
}
