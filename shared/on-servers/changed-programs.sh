work=$(mktemp -d) && trap "rm -rf \"\$work\"" EXIT
# PHP’s messages would stand among the names of the plugins.
echo "display_errors = stderr" >"$work/messages.ini" && export PHP_INI_SCAN_DIR="${PHP_INI_SCAN_DIR-}:$work"
contents=$(realpath --relative-to=. "$({ wp config get WP_CONTENT_DIR 2>/dev/null || echo wp-content; } | tail -n 1)")

echo "# Other than their makers publish them"
wp core verify-checksums
wp plugin verify-checksums --all
for theme in "$contents"/themes/*/style.css; do
  place=${theme%/*}
  name=${place##*/}
  version=$(sed -n "s/^[^a-z]*version: *//Ip" "$theme" | head -n 1 | tr -cd "[:alnum:]._-")
  if curl -fsSL -o "$work/$name.zip" "https://downloads.wordpress.org/theme/$name.$version.zip" 2>/dev/null &&
    php -r "require \"wp-admin/includes/class-pclzip.php\"; exit( ( new PclZip( \$argv[1] ) )->extract( PCLZIP_OPT_PATH, \$argv[2] ) ? 0 : 1 );" "$work/$name.zip" "$work"; then
    diff -rq "$work/$name" "$place"
  else
    echo "Not compared: the theme $name $version"
  fi
done

echo "# Runs without being switched on"
ls -lA "$contents"/{mu-plugins,*.php}
grep -nE "include|require|eval|base64|ini_set|_(GET|POST|COOKIE|REQUEST|SERVER)" wp-config.php |
  sed "/PASSWORD\|_KEY\|_SALT/s/[\x27\"][^\x27\"]*[\x27\"]/(hidden)/g"
# A link can lead through the whole server, so only these are followed. The first two folders were compared. The contents may
# lie beside this one.
mapfile -t places < <(find "$contents"/{uploads,plugins,mu-plugins,themes} -prune -type l 2>/dev/null; echo "$contents" | grep "^[.][.]/")
beyond=(-H . "${places[@]}" -path ./wp-admin -prune -o -path ./wp-includes -prune -o)
find "${beyond[@]}" -type l -exec ls -ld {} +
find "${beyond[@]}" \( -name .user.ini -o -name php.ini -o -name .htaccess \) -type f -exec grep -HiE "prepend|append|handler|^ *rewriterule.*http|php_value" {} +
crontab -l
ssh-keygen -lf ~/.ssh/authorized_keys
grep -HvE "^ *(#|\$)" wp-cli*.yml ~/.wp-cli/config.yml ~/.forward ~/.procmailrc ~/.ssh/{rc,environment} 2>/dev/null
grep -HE "curl|wget|eval|base64|php|/tmp" ~/.{bashrc,profile,bash_profile,bash_login,bash_logout} 2>/dev/null

echo "# Programs where none belong"
plugins=$(wp plugin list --field=name | paste -sd "|" -)
themes=$(wp theme list --field=name | paste -sd "|" -)
quote=$(printf "\047") # around the texts of translations, beside which no function stands
find "${beyond[@]}" \( -path "*wp-content/*" -o -path "*$contents/*" \) -type f -iname "*.ph*" -print | grep -vE "^([.]/)?$contents/(plugins/($plugins)(/|[.]php\$)|themes/($themes)/)" |
  xargs -r -d "\n" grep -lvE "^(<[?]php ?)?(// Silence is golden[.]?|return \[($quote([^$quote\\\\]|\\\\.)*$quote|\"\\\\0\"|=>|[][,. 0-9])*;)?\$" # honest ones hold no more
find "${beyond[@]}" -type f -size -1024k ! -iname "*.ph*" ! -iname "*.md" ! -iname "*.txt" -exec grep -lE "<[?]php" {} +

echo "# How many programs came or were changed in the last 30 days, whatever date they show"
find "${beyond[@]}" -type f -iname "*.ph*" -newerct "30 days ago" -print | cut -d / -f 1-4 | sort | uniq -c
ls -lA . ~/db-backups
