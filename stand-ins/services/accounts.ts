/** Whom the sign-in pages of the services know. */
export const SERVICE_ACCOUNTS = [
  { id: '1180042', name: 'Robin Vale', email: 'robin@studio.example' },
  { id: '1180077', name: 'Studio reports', email: 'reports@studio.example' },
] as const;

export type ServiceAccount = (typeof SERVICE_ACCOUNTS)[number];

export const accountWith = (id: string): ServiceAccount | undefined =>
  SERVICE_ACCOUNTS.find((account) => account.id === id);
