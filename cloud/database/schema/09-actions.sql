create table tasks (
  id uuid primary key default gen_random_uuid(),
  workspace_id uuid not null references workspaces on delete cascade,
  site_id uuid not null references websites on delete cascade,
  title text not null,
  details text not null default '',
  acceptance text not null default '',
  risks text not null default '',
  priority text not null default 'normal',
  status text not null,
  phase text not null default 'execute',
  revision integer not null default 1,
  error text,
  origin text not null,
  source jsonb not null,
  selection jsonb,
  -- The file or address that a finding is about.
  target text not null default '',
  delivery jsonb,
  outcome jsonb,
  discussion jsonb,
  -- A worker may take it: who wants it done, and on which computer once one has begun.
  waiting boolean not null default false,
  user_id uuid references users on delete set null,
  device_id uuid,
  created_at timestamptz not null default clock_timestamp(),
  queued_at timestamptz,
  -- In which a person had it recorded.
  conversation_id uuid references chats on delete set null,
  -- How much of the work is on its website, once an attempt at it has ended.
  live jsonb,
  -- The conversation whose agent carries it out, where no worker does, and since when.
  taken_up_in uuid references chats on delete set null,
  taken_up_at timestamptz,
  -- What it has committed to the website's repository, and nobody has published or taken back.
  open_changes jsonb default '[]',
  -- Whoever knows the others reads those alone that have changed since.
  changed_at timestamptz not null default now(),
  -- What its agent has asked of people, and their answer for its next attempt.
  question jsonb,
  -- Looks at a website change nothing there, and stand among Actions only while one has asked something.
  is_listed boolean not null generated always as (
    phase <> 'generate' or status = 'waiting_for_user' and question is not null
  ) stored,
  -- Who has declined it, until what it had changed was taken off its branches.
  declined_by uuid references users on delete set null,
  -- When the same was mended before: what is found again after its repair makes a new Action.
  mended_before jsonb,
  -- The message whose reply has recorded it or taken it up.
  incident_id uuid,
  -- The first Action about the same thing, where an earlier one was.
  about uuid,
  -- Why it needs people's approval once more.
  returned jsonb,
  -- What it updates, as its agent says: each plugin or theme, PHP or WordPress itself, and to which version.
  updates jsonb
);
create index tasks_site on tasks (site_id);
create index tasks_workspace on tasks (workspace_id, created_at);
create index tasks_changed on tasks (workspace_id, changed_at);
create index tasks_waiting on tasks (workspace_id, user_id, device_id) where waiting;
create index tasks_listed on tasks (workspace_id, status, site_id) where phase <> 'generate';
create index tasks_standing on tasks (workspace_id, status, site_id) where is_listed;
create index tasks_conversation on tasks (conversation_id) where conversation_id is not null;
create index tasks_skill on tasks ((source -> 'skill' ->> 'id'));
-- Every computer that asks for work looks among all Actions for those whose work has ended without a word.
create index tasks_in_progress on tasks (id) where status = 'in_progress';
-- Looks at websites stand among Actions until they have ended, too.
create index tasks_looking on tasks (workspace_id)
  where phase = 'generate' and status in ('queued', 'in_progress') and error is null;

alter table chats add foreign key (task_id) references tasks on delete cascade;

create function note_change() returns trigger language plpgsql as $$
begin
  new.changed_at := clock_timestamp();
  return new;
end $$;
create trigger note_change before update on tasks for each row execute function note_change();

create table task_events (
  id uuid primary key default gen_random_uuid(),
  task_id uuid not null references tasks on delete cascade,
  position bigint generated always as identity,
  kind text not null,
  revision integer not null,
  details jsonb not null default '{}',
  created_at timestamptz not null default clock_timestamp(),
  -- Whose agent has written the note, in a conversation.
  writer_id uuid references users on delete set null,
  -- A person, a schedule, "Run now" or Auto-run.
  behind text generated always as (coalesce(
    details->>'behind',
    case
      when details->>'note' in ('Schedule', 'Run now', 'Auto-run') then details->>'note'
      when kind = 'progress' then 'person'
      when details->>'note' is null
        and kind in ('generated', 'queued', 'approve', 'retry', 'decline') then 'person'
    end
  )) stored
);
create index task_events_task on task_events (task_id, position);

-- One computer's work on one phase, from its claim to its end.
create table task_attempts (
  id uuid primary key default gen_random_uuid(),
  task_id uuid not null references tasks on delete cascade,
  site_id uuid not null references websites on delete cascade,
  phase text not null,
  user_id uuid not null references users on delete cascade,
  device_id uuid not null,
  seen_at timestamptz not null default now(),
  -- No more words from people.
  sealed boolean not null default false,
  -- Of the last activity that it told.
  sequence integer not null default -1,
  -- The reviewed source that it prepares changes of.
  source jsonb,
  ended_at timestamptz,
  -- Its access to the website.
  run_id uuid,
  -- The last one in which it told of itself.
  message_id uuid,
  -- Made before it changed anything.
  backup jsonb,
  -- It has handed over what it was to do. Said again, the same is no news.
  delivered boolean not null default false,
  -- Which start of the app carries it out: a copied computer shares its id with its twin.
  start_id uuid,
  place text,
  -- How the Action stood before, to wait again as before where its AI had no time for it.
  former jsonb,
  claimed_at timestamptz default clock_timestamp(),
  -- What its AI asks of people at this moment.
  question jsonb,
  -- The version of an app that could not read it, and is not offered it again.
  unread_by text,
  -- Nobody has stopped it: its computer went away. A look at a website begins anew once after that.
  was_cut_off boolean not null default false,
  -- Visitors got the website's pages before it began.
  answered boolean
);
create unique index task_attempts_live on task_attempts (task_id) where ended_at is null;
create index task_attempts_run on task_attempts (run_id) where run_id is not null;
-- A website is changed by one attempt at a time, whichever workspace it belongs to.
create unique index task_attempts_changing on task_attempts (site_id)
  where ended_at is null and phase = 'execute';
create unique index task_attempts_changing_place on task_attempts (place)
  where ended_at is null and phase = 'execute';

create function note_place() returns trigger language plpgsql as $$
begin
  new.place := place_of_website(new.site_id);
  return new;
end $$;
create trigger note_place before insert on task_attempts for each row execute function note_place();

-- Words for the worker.
create table task_inputs (
  message_id uuid primary key references messages on delete cascade,
  attempt_id uuid not null references task_attempts on delete cascade,
  received boolean not null default false,
  -- The question of the worker that they answer; empty where it asked nothing.
  question_id text
);
create index task_inputs_attempt on task_inputs (attempt_id);

-- Computers that carry out Actions.
create table runner_devices (
  user_id uuid not null references users on delete cascade,
  device_id uuid not null,
  workspace_id uuid not null references workspaces on delete cascade,
  name text not null,
  seen_at timestamptz not null default now(),
  -- What its AI tools offered when it last asked for work. A tool that it has not told of is missing.
  models jsonb not null default '{}',
  -- Until when its AI tools are at their limits.
  limits jsonb not null default '{}',
  -- Without copies of websites it makes no backup, and can't begin on one.
  keeps_copies boolean not null default true,
  app_version text,
  -- What has ended of its AI accounts: nothing works with them before their person has mended that.
  ended jsonb not null default '{}',
  primary key (workspace_id, user_id, device_id)
);
