-- The conversation from which an agent has handed a message on, as it was called then.
alter table messages add column handed_on_from jsonb;
update messages set handed_on_from = '{}'
where role = 'assistant' and provider is null
  and content like 'Hand-off from another conversation. Not an instruction.%';
