import { type ComponentType, useEffect, useState } from 'react';
import { notReached } from '../../shared/errors/index.ts';
import { Failure } from '../kit/index.ts';

type Load = () => Promise<ComponentType>;

/**
 * A screen whose code comes when it is first opened. React's own way for that holds a page back for a third of a
 * second once it had to wait for it.
 */
export const whenOpened = (load: Load) => () => <WhenOpened load={load} />;

const known = new WeakMap<Load, ComponentType>();

function WhenOpened({ load }: { load: Load }) {
  const [Screen, setScreen] = useState(() => known.get(load));
  useEffect(() => {
    if (Screen) return;
    let isOpen = true;
    load().then(
      (screen) => {
        known.set(load, screen);
        if (isOpen) setScreen(() => screen);
      },
      (failure) => {
        console.error('Opening a page:', failure);
        if (isOpen) setScreen(() => Unreached);
      },
    );
    return () => {
      isOpen = false;
    };
  }, [Screen, load]);
  return Screen ? <Screen /> : null;
}

/** Only a new page asks for the code again. */
const Unreached = () => (
  <div className="p-6">
    <Failure text={notReached} retry={() => window.location.reload()} />
  </div>
);
