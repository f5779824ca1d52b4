/** Emits an event that its listeners may prevent; true when none did. */
export function preventable(emit: (event: { preventDefault(): void }) => void): boolean {
  let goesOn = true;
  emit({
    preventDefault() {
      goesOn = false;
    },
  });
  return goesOn;
}
