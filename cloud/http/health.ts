import type { Hono } from 'hono';

/** For a proxy: whether it may send new requests here. */
export const healthPage = (health: { isDraining: boolean }) => (app: Hono) =>
  void app.get('/health', (context) => {
    context.header('Cache-Control', 'no-store');
    return health.isDraining
      ? context.json({ status: 'ending' }, 503)
      : context.json({ status: 'ready' });
  });
