-- Which start of the app carries an attempt out. Two computers have one device id where one was copied to the other.
alter table task_attempts add column start_id uuid;
