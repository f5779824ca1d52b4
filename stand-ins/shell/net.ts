import http, { type ClientRequest, type RequestOptions } from 'node:http';
import https from 'node:https';

/** Requests over Node's own network: proxies and certificates of the desktop don't count here. */
export const net = {
  request: (options: RequestOptions): ClientRequest =>
    (options.protocol === 'http:' ? http : https).request(options),
};

/** Nothing is kept between requests, so all sessions are alike. */
export const session = { fromPartition: () => ({}) };
