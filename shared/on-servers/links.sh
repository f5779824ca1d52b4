. own-website.sh

. website-links.sh
