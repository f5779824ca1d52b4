versions() {
  cd "$to"
  for kind in plugin theme; do
    wp "$kind" list --fields=name,version --format=csv --skip-plugins --skip-themes | sed "1d; s/^/$kind-/"
  done
  echo "core-WordPress,$(wp core version)"
} 2>/dev/null

# What was newer is not installed again, as after an update that was put back.
stay_away() {
  cd "$to"
  while IFS=, read -r name version; do
    former=$(sed -n "s/^$name,//p" "$kept/versions")
    undone=~/db-backups/undone-$name-$(pwd -P | cksum | cut -d " " -f 1)
    ! grep -qs "^$version: " "$undone" || rm "$undone"
    printf "%s\n" "$former" "$version" | sort -VC && continue
    mkdir -p "${undone%/*}"
    echo "$former: ${reason:-a backup from before it was brought back}" >"$undone"
    echo "$name $former is not installed again, until there is a newer one, a person has approved its Action once more, or $undone is removed."
  done <<<"$(versions)"
}
