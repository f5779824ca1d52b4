import { useEffect, useState } from 'react';

/** Says where the link under the pointer or the focus leads, as a browser does. A reply's words may claim another place. */
export function LinkTarget() {
  const [address, setAddress] = useState('');
  useEffect(() => {
    const look = ({ target }: Event) => setAddress(addressOf(target));
    const events = ['pointerover', 'focusin'];
    for (const event of events) document.addEventListener(event, look);
    return () => {
      for (const event of events) document.removeEventListener(event, look);
    };
  }, []);
  if (!address) return null;
  const { host, protocol } = new URL(address);
  const [before, after] = [`${protocol}//`, address.slice(address.indexOf(host) + host.length)];
  return (
    // A screen reader tells a link's address itself.
    <div className="link-target" dir="ltr" aria-hidden="true">
      {before}
      <strong>{host}</strong>
      {after}
    </div>
  );
}

function addressOf(target: EventTarget | null): string {
  const link = target instanceof Element ? target.closest('a') : null;
  return link && /^https?:/.test(link.href) && link.target === '_blank' ? link.href : '';
}
