import { handOverRequests } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { Section } from '../kit/index.ts';

/**
 * Who waits for the signed-in person to let them write to a website's repository. Nothing while nobody does, and in
 * English alone, as whoever prepares websites for others reads it.
 */
export function RepositoryRequests() {
  const { value } = useRemote(handOverRequests.waiting, {}, { atFocus: true });
  if (!value?.requests.length) return null;
  return (
    <Section lang="en" title="Repository access requests">
      {value.requests.map((request) => {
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
