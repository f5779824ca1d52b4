import { useState } from 'react';
import { type AnswerOf, handOverRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Section } from '../kit/index.ts';
import { useLoad, useWindowEvent } from '../window/index.ts';

type Request = AnswerOf<typeof handOverRequests.waiting>['requests'][number];

/**
 * Who waits for the signed-in person to let them write to a website's repository. Nothing while nobody does, and in
 * English alone, as whoever prepares websites for others reads it.
 */
export function RepositoryRequests() {
  const [requests, setRequests] = useState<readonly Request[]>([]);
  const [visit, setVisit] = useState(0);
  useWindowEvent('focus', () => setVisit((count) => count + 1));
  useLoad(async (isWanted) => {
    // What could not be read anew stays as it was.
    const answer = await ask(handOverRequests.waiting, {}).catch(() => undefined);
    if (answer && isWanted()) setRequests(answer.requests);
  }, `${visit}`);

  if (!requests.length) return null;
  return (
    <Section lang="en" title="Repository access requests">
      {requests.map((request) => {
        const { login, repository, website, workspace, steward, accessPage } = request;
        return (
          <p key={JSON.stringify(request)} className="wrap-anywhere">
            {`@${login} needs write access to ${repository} for ${website} in ${workspace}. GitHub administrator: @${steward}. `}
            <a
              href={accessPage}
              target="_blank"
              rel="noopener noreferrer"
              className="text-accent hover:underline"
            >
              Manage access on GitHub
            </a>
          </p>
        );
      })}
    </Section>
  );
}
