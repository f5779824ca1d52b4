/**
 * Servers on the way speak for a service that they can't reach, or that takes too long, in pages of their own, and so does
 * a Wi-Fi that wants a sign-in first. Answers what a request without them would have failed with; nothing for other pages.
 */
export function failureBehind({ status, ok, headers }: Response): Error | undefined {
  const isPage = ok && headers.get('content-type')?.includes('html');
  if (isPage || [403, 502, 503, 511].includes(status)) return new TypeError('fetch failed');
  if (status === 504) return new DOMException('The time limit has passed.', 'TimeoutError');
  return undefined;
}
