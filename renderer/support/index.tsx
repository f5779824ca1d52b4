import { usePerson } from '../window/index.ts';
import { ContactSupport } from './contact-support.tsx';

/** The page "contact". */
export function Contact() {
  const { id, email } = usePerson();
  return <ContactSupport key={id} email={email} />;
}
