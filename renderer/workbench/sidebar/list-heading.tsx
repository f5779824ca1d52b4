import type { ReactNode } from 'react';

type ListHeadingProps = { onPress: (heading: HTMLElement) => void; children: ReactNode };

/** Stays in view while its list, or the one before, is scrolled; a press leads to the list. */
export const ListHeading = ({ onPress, children }: ListHeadingProps) => (
  <h2 className="list-heading">
    <button
      type="button"
      onClick={(event) => onPress(event.currentTarget.parentElement as HTMLElement)}
    >
      {children}
    </button>
  </h2>
);
