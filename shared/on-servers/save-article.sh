. quiet.sh

stop() { echo "$*" >&2; exit 1; }
save() {
  set -euo pipefail
  draft=$(wp post list --post_status=any --meta_key=_trellane_action --meta_value="$action" --field=ID)
  if [ -z "$draft" ]; then
    mark="{\"_trellane_action\":\"$action\"}"
    draft=$(article | wp post create - --user="$author" --post_status=draft --post_title="$title" --meta_input="$mark" --porcelain)
  else
    [ "$(wp post get "$draft" --field=post_status)" = draft ] || stop "Post $draft is no draft any more. Nothing was changed."
    article | wp post update "$draft" - --user="$author"
  fi
  [ "$(wp post get "$draft" --field=post_content)" = "$(article)" ] || stop "WordPress changed the text of draft $draft. Read it there."
  echo "Draft $draft holds the article."
}

save </dev/null
