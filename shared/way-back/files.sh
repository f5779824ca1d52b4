# What belongs to the website, gone through where something in it stays. PATH IN THE FOLDER
own() {
  local entry
  case $stays in
    *"|$1|"*) ;;
    *"|$1/"*) for entry in "$1"/*; do own "$entry"; done ;;
    *) echo "$1" ;;
  esac
}

# The same of a whole folder, or of the part that is wanted. FOLDER
own_parts() {
  local entry
  cd "$1"
  if [ "$only" ]; then own "$only"; else for entry in *; do own "$entry"; done; fi
}

# Where a move copies nothing. PLACE PLACE
same_disk() {
  local disks
  mapfile -t disks < <(stat -c %d "$1" "$2")
  [ "${disks[0]-}" = "${disks[1]-}" ]
}

# A request that still runs may have made something there, which is kept, too. From one disk to another it gets its name
# once all of it is there, and loses the former one before anything of that goes: what has its name is whole. FROM PLACE
half=.trellane-half
put() {
  local folder=${2%/*}/
  ! there "$2" || { mkdir -p "$kept/meanwhile$folder" && mv -- "$2" "$kept/meanwhile$2-$RANDOM"; } || return
  [ ! -d "$1" ] || [ -L "$1" ] || [ -w "$1" ] || chmod u+w "$1" || return
  [ -d "$folder" ] || mkdir -p "$folder" || return
  if same_disk "$1" "$folder"; then
    mv -T -- "$1" "$2"
  else
    remove "$2$half"
    cp -aT -- "$1" "$2$half" && mv -T -- "$2$half" "$2" && mv -T -- "$1" "$1$half" && remove "$1$half"
  fi
}
