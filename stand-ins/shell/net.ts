import type { ClientRequest, RequestOptions } from 'node:http';

/** Requests over Node's own network: proxies and certificates of the desktop don't count here. */
export const net = {
  request(options: RequestOptions): ClientRequest {
    // Loaded at the first request, as the window would wait for them at every start.
    const { request } = process.getBuiltinModule(
      options.protocol === 'http:' ? 'node:http' : 'node:https',
    );
    return request(options);
  },
};

/** Nothing is kept between requests, so all sessions are alike. */
export const session = { fromPartition: () => ({}) };
