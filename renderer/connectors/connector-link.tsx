import type { ComponentProps, MouseEvent } from 'react';
import { routeUrl } from '../routes/index.ts';

type ConnectorLinkProps = ComponentProps<'a'> & {
  /** Its id in the catalogue; nothing for all of them. */
  connector?: string;
};

/** Leads to a connector's page. On the web, too, everything around that stays as it is. */
export function ConnectorLink({ connector, ...props }: ConnectorLinkProps) {
  const address = addressOf(connector);

  function follow(event: MouseEvent) {
    const isPlain = !(event.ctrlKey || event.metaKey || event.shiftKey || event.altKey);
    if (window.trellane || event.button !== 0 || !isPlain) return;
    event.preventDefault();
    window.history.pushState(null, '', address);
    window.dispatchEvent(new PopStateEvent('popstate'));
  }
  return <a {...props} href={address} onClick={follow} />;
}

function addressOf(section: string | undefined): string {
  if (window.trellane) return routeUrl({ page: 'connectors', ...(section && { section }) }, true);
  const query = new URLSearchParams(window.location.search);
  query.delete('section');
  if (section) query.set('section', section);
  return `/connectors${query.size ? `?${query}` : ''}`;
}
