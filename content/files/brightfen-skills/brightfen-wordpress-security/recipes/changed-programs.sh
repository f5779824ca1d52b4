. changed-programs.sh
