# Says where an update has to be noted to last, if Composer has put this website together. WordPress may have a folder of its own
# in there.
lasting() {
  ! grep -Eqs "/wordpress\"|wpackagist|type:wordpress-" composer.json ../composer.json ../../composer.json ||
    echo "Composer has put this website together: an update lasts only where the website’s repository has the same version, in composer.json and composer.lock or, where these don’t name it, as files. Its next deployment brings back the former one otherwise."
}
