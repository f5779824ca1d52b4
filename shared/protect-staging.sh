. own-login.sh
. staging-protections.sh

protect "$contents" "$live" </dev/null && ls "$contents/mu-plugins/trellane-staging.php"
