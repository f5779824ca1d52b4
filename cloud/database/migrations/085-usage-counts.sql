-- How often a screen was shown and a control was used on a day, by nobody in particular.
CREATE TABLE usage_counts (
  day date NOT NULL,
  surface text NOT NULL,
  screen text NOT NULL,
  -- Empty for a look at the screen.
  action text NOT NULL,
  count integer NOT NULL,
  PRIMARY KEY (day, surface, screen, action)
);
