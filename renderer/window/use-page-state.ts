import { useState } from 'react';
import { useNavigation } from './contexts.tsx';

/** What a page shows in its own place, such as one of its entries. Whoever leads to the page again begins it anew. */
export function usePageState<Value>(initial: Value) {
  const { route } = useNavigation();
  const [shown, setShown] = useState({ route, value: initial });
  const value = shown.route === route ? shown.value : initial;
  return [value, (next: Value) => setShown({ route, value: next })] as const;
}
