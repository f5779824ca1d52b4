-- Who has written what a website tells its agent, while nobody who may open its hosting has approved that.
alter table site_agents add column words_of uuid;
