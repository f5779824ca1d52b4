-- Which start of the app answers in a conversation, and carries a setup on: a copied computer shares its id with its twin.
alter table project_runs add column start_id uuid;
alter table workflow_setups add column start_id uuid;
