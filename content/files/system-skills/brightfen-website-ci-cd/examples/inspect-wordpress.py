"""Shows which WordPress a folder on this computer holds. Reads two files and changes nothing."""

import re
import sys
from pathlib import Path

root = Path(sys.argv[1] if len(sys.argv) > 1 else ".").resolve()
version_file = root / "wp-includes" / "version.php"
if not version_file.is_file():
    sys.exit(f"No WordPress in {root}")

version = re.search(r"\$wp_version = '([^']+)'", version_file.read_text(encoding="utf-8"))
print(f"WordPress {version.group(1) if version else 'unknown'} in {root}")
print("wp-config.php", "found" if (root / "wp-config.php").is_file() else "missing")
