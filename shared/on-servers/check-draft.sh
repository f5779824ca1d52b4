title="Trellane connection check"

. quiet.sh

stop() { echo "$*" >&2; exit 1; }
drafts() { wp post list --post_status=draft --title="$title" --meta_key=_trellane_check --field=ID; }

save() {
  draft=$(drafts)
  if [ -z "$draft" ]; then
    draft=$(wp post create --post_status=draft --post_title="$title" --meta_input="{\"_trellane_check\":\"1\"}" --porcelain)
    [ "$(drafts)" = "$draft" ] || stop "Post $draft was made, but is no draft now. Look at it before anything else."
  fi
  address=$(wp option get home | tail -n 1)
  page=$(curl -sSL -w "%{http_code}" "$address/?p=$draft") || stop "Draft $draft is saved, but $address does not answer."
  case $page in
    *"$title"*) stop "Visitors can see draft $draft. Remove it now." ;;
    *40[136] | *429) stop "Draft $draft is saved. Something turns programs away, so look in a browser whether visitors see $address/?p=$draft." ;;
  esac
  echo "Draft $draft is saved, and visitors do not see it."
}

remove() {
  found=$(drafts)
  for draft in $found; do
    text=$(wp post get "$draft" --field=post_content)
    [ -z "$text" ] || stop "Somebody has written in draft $draft. It stays."
    wp post delete "$draft" --force
  done
  left=$(drafts)
  [ -z "$left" ] || stop "Draft $left is still there."
  echo "No draft of this check is left."
}

check() {
  set -euo pipefail
  "$purpose"
}

check </dev/null
