import './look.css';
import { CircleAlert, Copy, Ellipsis, Globe, Plus, Trash2 } from 'lucide-react';
import { type ReactNode, StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import {
  Alert,
  AlertDescription,
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
  AlertTitle,
  Avatar,
  AvatarFallback,
  Badge,
  BusyText,
  Button,
  Checkbox,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  Empty,
  Failure,
  FileField,
  formatAge,
  formatDateTime,
  formatDateWithAge,
  IconButton,
  Input,
  Label,
  Loading,
  Modal,
  PageTop,
  SaidOnce,
  Section,
  SelectField,
  Sheet,
  SheetContent,
  SheetDescription,
  SheetHeader,
  SheetTitle,
  Switch,
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  TextareaField,
  TextField,
  TooltipProvider,
} from './kit/index.ts';

// A page for developers: packaged builds have only index.html. Its texts are samples.

const buttonVariants = ['default', 'secondary', 'outline', 'ghost', 'link', 'destructive'] as const;
const badgeVariants = ['default', 'secondary', 'destructive', 'outline', 'ghost', 'link'] as const;
const longName = 'A very long website name that somebody really gave to their shop.example';

function Page() {
  return (
    <TooltipProvider delayDuration={350}>
      <main className="h-full overflow-auto p-6">
        <PageTop
          parent={<a href="#parent">The page above</a>}
          icon={<Globe />}
          title="Interface kit"
          text="What the pages of the window are made of."
        >
          <Button>Main button</Button>
          <Button variant="outline">Another one</Button>
        </PageTop>
        <div className="mt-8 grid grid-cols-[repeat(auto-fill,minmax(340px,1fr))] gap-x-12 gap-y-6">
          <PageStates />
          <Buttons />
          <Fields />
          <Choices />
          <Overlays />
          <TabSets />
          <Notices />
          <Data />
          <Tokens />
        </div>
      </main>
    </TooltipProvider>
  );
}

const Row = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-2">{children}</div>
);

function PageStates() {
  const [isRead, setRead] = useState(false);
  const text = 'Trellane could not be reached. Check your connection and try again.';
  return (
    <Section
      title="States of a page"
      actions={
        <Button variant="link" onClick={() => setRead(!isRead)}>
          {isRead ? 'Lose it' : 'Read it'}
        </Button>
      }
    >
      <SaidOnce>
        <Section title="A section within">
          <Failure text={isRead ? '' : text} retry={() => {}} />
        </Section>
        <Section title="Another, with the same failure">
          <Failure text={isRead ? '' : text} retry={async () => setRead(true)} />
        </Section>
      </SaidOnce>
      <Failure text="A sentence about something that was pressed." />
      <Loading>Loading websites…</Loading>
      <Empty icon={Globe} title="No websites yet" text="Add the first one to start working on it.">
        <Button>Add website</Button>
      </Empty>
    </Section>
  );
}

function Buttons() {
  return (
    <Section title="Buttons">
      {(['default', 'sm'] as const).map((size) => (
        <Row key={size}>
          {buttonVariants.map((variant) => (
            <Button key={variant} variant={variant} size={size}>
              {variant}
            </Button>
          ))}
        </Row>
      ))}
      <Row>
        {buttonVariants.map((variant) => (
          <Button key={variant} variant={variant} disabled>
            {variant}
          </Button>
        ))}
      </Row>
      <Row>
        <Button variant="outline">
          <Plus />
          With an icon
        </Button>
        <Button variant="outline" asChild>
          <a href="#link">Open fernhill.example</a>
        </Button>
        {[false, true].map((busy) => (
          <Button key={String(busy)} disabled={busy}>
            <BusyText busy={busy} idle="Create" working="Creating…" />
          </Button>
        ))}
        <IconButton label="Copy">
          <Copy />
        </IconButton>
        <IconButton label="Copy" size="icon-sm">
          <Copy />
        </IconButton>
        <IconButton label="Copy" disabled>
          <Copy />
        </IconButton>
        <IconButton label="Add" variant="default">
          <Plus />
        </IconButton>
      </Row>
    </Section>
  );
}

function Fields() {
  return (
    <Section title="Fields">
      <TextField label="Name" placeholder="fernhill.example" />
      <TextField label="Invalid" defaultValue="not an address" aria-invalid />
      <TextField label="Locked" defaultValue="Cannot be changed" disabled />
      <FileField label="File" />
      <TextField label="Date" type="date" />
      <Input type="search" aria-label="Search" placeholder="Search" />
      <TextareaField label="Notes" defaultValue={'Grows with\nits content,\nline by\nline.'} />
    </Section>
  );
}

function Choices() {
  const [on, setOn] = useState(true);
  return (
    <Section title="Choices">
      <SelectField
        label="Website"
        options={[
          { value: 'a', label: 'fernhill.example', group: 'Shops' },
          { value: 'b', label: 'north-pier.example', group: 'Magazines' },
          { value: 'c', label: longName, group: 'Shops' },
          { value: 'd', label: 'Without a group' },
        ]}
      />
      <SelectField label="Long" options={[{ value: 'a', label: longName }]} />
      <SelectField label="Locked" disabled options={[{ value: 'a', label: 'Only this' }]} />
      <Label>
        <Switch checked={on} onCheckedChange={setOn} />
        Switch
      </Label>
      <Label>
        <Switch disabled />
        Locked switch
      </Label>
      <Label>
        <Checkbox checked={on} onCheckedChange={(checked) => setOn(checked === true)} />
        Check box
      </Label>
      <Label>
        <Checkbox disabled />
        Locked check box
      </Label>
    </Section>
  );
}

function Overlays() {
  const [dialog, setDialog] = useState(false);
  const [side, setSide] = useState<'right' | 'left' | 'top' | 'bottom'>();
  return (
    <Section title="What opens above">
      <Row>
        <Button variant="outline" onClick={() => setDialog(true)}>
          Dialog
        </Button>
        {dialog && (
          <Modal
            title="Rename the website"
            description="Everybody in the workspace sees the new name."
            onClose={() => setDialog(false)}
            footer={
              <>
                <Button variant="outline" onClick={() => setDialog(false)}>
                  Cancel
                </Button>
                <Button onClick={() => setDialog(false)}>Rename</Button>
              </>
            }
          >
            <TextField label="Name" defaultValue="Fernhill" />
            <TextareaField label="Why" rows={16} />
          </Modal>
        )}
        <AlertDialog>
          <AlertDialogTrigger asChild>
            <Button variant="outline">Confirmation</Button>
          </AlertDialogTrigger>
          <AlertDialogContent>
            <AlertDialogHeader>
              <AlertDialogTitle>Delete this conversation?</AlertDialogTitle>
              <AlertDialogDescription>It cannot be brought back.</AlertDialogDescription>
            </AlertDialogHeader>
            <AlertDialogFooter>
              <AlertDialogCancel>Keep it</AlertDialogCancel>
              <AlertDialogAction variant="destructive">Delete</AlertDialogAction>
            </AlertDialogFooter>
          </AlertDialogContent>
        </AlertDialog>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton label="Menu">
              <Ellipsis />
            </IconButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start">
            <DropdownMenuLabel>fernhill.example</DropdownMenuLabel>
            <DropdownMenuItem>
              <Copy />
              Copy
            </DropdownMenuItem>
            <DropdownMenuItem inset>Inset</DropdownMenuItem>
            <DropdownMenuItem inset disabled>
              Not now
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuItem variant="destructive">
              <Trash2 />
              Delete
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </Row>
      <Row>
        {(['right', 'left', 'top', 'bottom'] as const).map((next) => (
          <Button key={next} variant="outline" size="sm" onClick={() => setSide(next)}>
            Sheet {next}
          </Button>
        ))}
      </Row>
      <Sheet open={Boolean(side)} onOpenChange={(open) => open || setSide(undefined)}>
        <SheetContent side={side}>
          <SheetHeader>
            <SheetTitle>Sheet</SheetTitle>
            <SheetDescription>It slides in from an edge of the window.</SheetDescription>
          </SheetHeader>
        </SheetContent>
      </Sheet>
    </Section>
  );
}

function TabSets() {
  const names = [
    'Overview',
    'Study',
    'Skills',
    'Schedules',
    'Connections',
    'Publishing',
    'Sharing',
  ];
  return (
    <Section title="Tabs">
      {(['default', 'line'] as const).map((variant) => (
        <Tabs key={variant} defaultValue="Overview">
          <TabsList variant={variant} aria-label={variant}>
            {names.map((name) => (
              <TabsTrigger key={name} value={name} disabled={name === 'Skills'}>
                {name}
              </TabsTrigger>
            ))}
          </TabsList>
          {names.map((name) => (
            <TabsContent key={name} value={name}>
              {name}
            </TabsContent>
          ))}
        </Tabs>
      ))}
    </Section>
  );
}

function Notices() {
  return (
    <Section title="Notices">
      <Row>
        {badgeVariants.map((variant) => (
          <Badge key={variant} variant={variant}>
            {variant}
          </Badge>
        ))}
      </Row>
      <Alert role="note">
        <CircleAlert />
        <AlertTitle>{longName}</AlertTitle>
        <AlertDescription>A calm notice with an icon of its own column.</AlertDescription>
      </Alert>
      <Alert variant="destructive" role="note">
        <AlertDescription>The website could not be reached. Try again.</AlertDescription>
      </Alert>
      <Row>
        {(['sm', 'default', 'lg'] as const).map((size) => (
          <Avatar key={size} size={size}>
            <AvatarFallback>M</AvatarFallback>
          </Avatar>
        ))}
      </Row>
    </Section>
  );
}

function Data() {
  const [now] = useState(Date.now);
  return (
    <Section title="Tables, dates and ages">
      <Table>
        <TableHeader>
          <TableRow>
            <TableHead>Page</TableHead>
            <TableHead>Measured</TableHead>
          </TableRow>
        </TableHeader>
        <TableBody>
          <TableRow>
            <TableCell>Basket</TableCell>
            <TableCell>{formatDateTime(now)}</TableCell>
          </TableRow>
          <TableRow>
            <TableCell>Checkout</TableCell>
            <TableCell>{formatDateWithAge(now - 36 * 3_600_000)}</TableCell>
          </TableRow>
          <TableRow>
            <TableCell>Thank you</TableCell>
            <TableCell>{formatAge(now + 7_230_000)}</TableCell>
          </TableRow>
        </TableBody>
      </Table>
    </Section>
  );
}

function Tokens() {
  const colours = ['bg', 'side', 'raised', 'hover', 'active', 'line', 'field', 'selection'];
  const texts = ['strong', 'text', 'muted', 'faint', 'accent', 'ok', 'warn', 'danger'];
  const sizes = ['tiny', 'small', 'base', 'large', 'title'];
  return (
    <Section title="Tokens">
      <Row>
        {colours.map((name) => (
          <span key={name} className="flex items-center gap-1 text-small">
            <span
              className="size-5 rounded-sm border border-field"
              style={{ background: `var(--color-${name})` }}
            />
            {name}
          </span>
        ))}
      </Row>
      <Row>
        {texts.map((name) => (
          <span key={name} style={{ color: `var(--color-${name})` }}>
            {name}
          </span>
        ))}
      </Row>
      <Row>
        {sizes.map((name) => (
          <span key={name} style={{ fontSize: `var(--text-${name})` }}>
            {name}
          </span>
        ))}
        <code>Geist Mono 12</code>
      </Row>
    </Section>
  );
}

const root = document.getElementById('root');
if (root)
  createRoot(root).render(
    <StrictMode>
      <Page />
    </StrictMode>,
  );
