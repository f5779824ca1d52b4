/**
 * Holds example chats as plain data, with no code that runs. A message carries no role of its own:
 * its place in the list tells who speaks, the person at index 0, 2 and so on, the agent at 1, 3
 * and so on. Adding or removing a single message in the middle therefore swaps the speakers of all
 * that follow. A chat is tied to a website by host name alone, so the spelling must match the host
 * of the website it is meant for.
 */
interface ExampleConversation {
  title: string;
  /** The website's host name; none for the workspace as a whole. */
  website?: string;
  /**
   * An age instead of a date, so the list itself need not change as time passes. Dates written
   * inside the messages, such as December 24, are fixed text and do not move with it.
   */
  daysAgo: number;
  /** The person's and the agent's messages in turn. */
  messages: string[];
}

/**
 * The list is not sorted by age: it runs 1, 3, 6, 8, 2 days, so a reader that needs order has to
 * sort. Each chat has an even number of messages and so ends with an answer of the agent. The
 * texts are Markdown, and the blank lines written as \n\n set tables, quotes and lists apart from
 * the paragraph before. Figures recur between messages and should be changed together: 10.4 and
 * 0.7 MB in the table make the 11.1 MB named in the later answer.
 */
export const CONVERSATIONS: readonly ExampleConversation[] = [
  {
    title: 'Opening hours for the holidays',
    website: 'harborbakery.example',
    daysAgo: 1,
    messages: [
      'We close on December 24 at noon and open again on the 27th. Can you put that on the home page and the contact page?',
      'Both pages now show a notice above the regular hours:\n\n> **Holiday hours** – We close on December 24 at 12:00 and are back on December 27 at 7:00.\n\nI used the theme’s notice block, so it has the same look as the summer notice. The regular hours below are unchanged. Shall I remove the notice on the 27th?',
      'Yes please, and make it a little shorter on phones.',
      'Done. On narrow screens it reads “Closed Dec 24 (noon) – Dec 26”. I added an Action to remove the notice on the morning of December 27.',
    ],
  },
  {
    title: 'Why is the product page slow?',
    website: 'northtrail.example',
    daysAgo: 3,
    messages: [
      'The page for the Ridge tent takes ages to load. What is going on?',
      'The page sends 11 MB of pictures. Six gallery photos are uploaded at 6000 × 4000 pixels and shown at 800 pixels.\n\n| Part | Now | After resizing |\n|---|---|---|\n| Gallery | 10.4 MB | 0.6 MB |\n| Everything else | 0.7 MB | 0.7 MB |\n\nI can create smaller versions and keep the originals. Nothing was changed yet.',
      'Do it for this page first, then we look at the others.',
      'The gallery now uses versions of 1600 pixels at most. The page went from 11.1 MB to 1.4 MB, and its main picture appears after 1.2 seconds instead of 6.8. The originals are still in the media library.\n\nThe same is true for 23 other product pages. I can go through them in one run when you are ready.',
    ],
  },
  {
    title: 'Contact form sends no mail',
    website: 'pinewooddental.example',
    daysAgo: 6,
    messages: [
      'Patients say they never hear back when they use the contact form.',
      'The form works and saves every message, but the mails are refused: the plugin sends as `wordpress@pinewooddental.example`, an address that does not exist.\n\nThere are **14 unanswered messages** since November 30 in the form’s own list. I would set the sender to `office@pinewooddental.example`. Is that the right address?',
      'Yes, office@ is right.',
      'The sender is changed and a test message has arrived. The 14 saved messages are under **Forms → Entries**; the oldest asks for an appointment this week.',
    ],
  },
  {
    title: 'Try the new booking page on staging',
    website: 'staging.pinewooddental.example',
    daysAgo: 8,
    messages: [
      'Please rebuild the booking page here with the three treatments from the price list.',
      'The staging website has a new page “Book a visit” with Check-up, Cleaning and Whitening, each with its length and price from the list. The old page is still in the menu. Have a look, and tell me when it may replace the old one.',
    ],
  },
  {
    title: 'Which websites need updates?',
    daysAgo: 2,
    messages: [
      'Give me a short overview of what is outdated across our websites.',
      'Three websites have updates waiting:\n\n- **Harbor Bakery**: 2 plugins, both small fixes.\n- **North Trail Outfitters**: the shop plugin, one version behind. Its release notes mention a database change, so I would try it on a copy first.\n- **Pinewood Dental**: nothing but a theme update.\n\nNone of them closes a known security hole.',
    ],
  },
];
