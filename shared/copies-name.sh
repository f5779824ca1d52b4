# By what copies of this website’s database are known: where that lies, its name and the prefix of its tables. All of it is
# found here, as whoever runs these commands may take one website of an account for another.
copies_name() {
  local name="" part
  for part in DB_HOST DB_NAME table_prefix; do
    part=$(wp config get "$part" | tail -n 1) || return
    name=$name-$part
  done
  name=${name#-}
  echo "${name//[:\/]/-}"
}
