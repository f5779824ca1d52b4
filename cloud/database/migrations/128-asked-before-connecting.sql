-- Who has signed in to an outside service, sealed, while they are asked to whom their account shall belong.
alter table connector_attempts add column signed_in text;
