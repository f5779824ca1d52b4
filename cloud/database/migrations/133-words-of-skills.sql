-- Who has written what a website tells a skill, while nobody who may open its hosting has approved that.
alter table site_skills add column words_of uuid;
