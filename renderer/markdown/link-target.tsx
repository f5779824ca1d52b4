import { useEffect, useState } from 'react';

/** Says where the link under the pointer or the focus leads, as a browser does. A reply's words may claim another place. */
export function LinkTarget() {
  const [address, setAddress] = useState<URL>();
  useEffect(() => {
    const look = ({ target }: Event) => setAddress(addressOf(target));
    const events = ['pointerover', 'focusin'];
    for (const event of events) document.addEventListener(event, look);
    return () => {
      for (const event of events) document.removeEventListener(event, look);
    };
  }, []);
  if (!address) return null;
  const { href, host, protocol } = address;
  const [before, after] = [`${protocol}//`, href.slice(href.indexOf(host) + host.length)];
  return (
    // A screen reader tells a link's address itself.
    <div className="link-target" dir="ltr" aria-hidden="true">
      {before}
      <strong>{host}</strong>
      {after}
    </div>
  );
}

function addressOf(target: EventTarget | null): URL | undefined {
  const link = target instanceof Element ? target.closest('a') : null;
  // An address that can't be read leads nowhere.
  const address = link?.target === '_blank' ? URL.parse(link.href) : null;
  return address && /^https?:$/.test(address.protocol) ? address : undefined;
}
