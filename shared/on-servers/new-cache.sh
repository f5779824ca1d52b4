. own-cache.sh

live=${live:+$(ls "$live/wp-load.php" >/dev/null && cd "$live" && pwd -P)} || exit
own_cache "$contents" </dev/null
