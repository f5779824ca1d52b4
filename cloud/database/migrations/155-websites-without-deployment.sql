-- Whose repository brings nothing there by itself: Actions wait for that only until it is known.
alter table websites add column undeployed text;
