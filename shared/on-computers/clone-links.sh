set -o pipefail
links="$destination/source-links.tsv"
site() { ssh -F .trellane/ssh-config trellane-site -- "$1"; }
behind() { sed -n "s/^$1	\(\.\/[^	]*\)	.*/\1/p" "$links"; }
# A clone has no links: through one that a hacked server has sent, the next download would write elsewhere on this computer.
find "$destination/website" -type l -delete &&
  site "sh <<\"END\"
. trellane/links.sh
END
" >"$links.part" && mv "$links.part" "$links" &&
  { echo . && behind folder | sed "s|\$|/.|"; } >"$destination/transfer/folders.txt" &&
  behind other | sed "s/^[.]//" >"$destination/transfer/others.txt" &&
  behind file | site "tar --no-recursion -hcf - -T -" | tar -xf - -C "$destination/website" &&
  echo "The links are listed."
