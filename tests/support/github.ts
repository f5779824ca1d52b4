import type { Person } from '../../cloud/test-cloud.ts';
import { accountRequests } from '../../shared/cloud/index.ts';

/** A browser as far as pages without scripts need one. */
export function createVisitor() {
  const cookies = new Map<string, string>();
  return async function visit(address: string, form?: Record<string, string>) {
    for (let next = address, body = form; ; body = undefined) {
      const cookie = [...cookies].map((pair) => pair.join('=')).join('; ');
      const answer = await fetch(next, {
        headers: { cookie },
        redirect: 'manual',
        ...(body && { method: 'POST', body: new URLSearchParams(body) }),
      });
      for (const set of answer.headers.getSetCookie()) {
        const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(set) ?? [];
        cookies.set(name, value);
      }
      const location = answer.headers.get('location');
      if (!location) return { address: next, status: answer.status, text: await answer.text() };
      next = new URL(location, next).href;
    }
  };
}

/** Opens what is behind “Connect”, lets Trellane in as that account, and says yes to the service's question. */
export async function connectGitHub(person: Pick<Person, 'ask'>, login: string) {
  const visit = createVisitor();
  const { url } = await person.ask(accountRequests.connectGitHub, {});
  return { ...(await connectAt(visit, url, login)), visit };
}

export async function connectAt(
  visit: ReturnType<typeof createVisitor>,
  url: string,
  login: string,
) {
  const there = await visit(url);
  const question = await visit(there.address, { login });
  const [, key = ''] = /name="key" value="(\w+)"/.exec(question.text) ?? [];
  const press = async () => (await visit(question.address.replace(/\?.*/, ''), { key })).text;
  return { question: question.text, end: await press(), again: press };
}
