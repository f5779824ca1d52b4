. own-login.sh
. staging-protections.sh

protect "$contents" "$live" </dev/null && ls "$contents/mu-plugins/trellane-staging.php" || exit
[[ $(readlink -f "$contents/mu-plugins/trellane-staging.php") != */releases/* ]] ||
  echo "THE NEXT DEPLOYMENT ENDS THIS: it brings a release without this file. Copy it to what the releases of staging share, and have the deployments of staging, and no others, link it from there."
