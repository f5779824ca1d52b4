# shellcheck disable=SC2154 # action, author and title are set above
. save-article.sh
