/** The same id while the value stays the same: a write that is repeated after a lost answer is made once. */
export function retryRequest(memory: { value?: string; id?: string }, value: unknown): string {
  const text = JSON.stringify(value);
  if (memory.value !== text || !memory.id) {
    memory.value = text;
    memory.id = crypto.randomUUID();
  }
  return memory.id;
}
