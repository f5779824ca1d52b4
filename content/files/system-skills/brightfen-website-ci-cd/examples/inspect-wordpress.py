"""Shows which WordPress a folder on this computer belongs to or holds: python3 inspect-wordpress.py FOLDER

Only reads, prints no passwords, and runs nothing of the website.
"""

import json
import re
import subprocess
import sys
from pathlib import Path

# Where Local keeps the served website, and Trellane its separate copy, inside a website's folder.
INNER = ("", "app/trellane-prepared", "app/public")


def text(file: Path) -> str:
    try:
        return file.read_text(encoding="utf-8", errors="replace")[:1_000_000]
    except OSError:
        return ""


def wordpress_of(folder: Path) -> list[Path]:
    """The installations inside the folder, or else the one in which it lies."""
    inside = [folder / inner for inner in INNER if (folder / inner / "wp-load.php").is_file()]
    return inside or [parent for parent in folder.parents if (parent / "wp-load.php").is_file()][:1]


def setting(config: str, name: str) -> str | None:
    found = re.search(rf"^\s*define\(\s*['\"]{name}['\"]\s*,\s*['\"]([^'\"]*)['\"]", config, re.M)
    return found.group(1) if found else None


def origin(folder: Path) -> str | None:
    """The repository of a working copy; sign-ins that stand in its address are left out."""
    if not (folder / ".git").exists():
        return None
    command = ["git", "-C", str(folder), "config", "--get", "remote.origin.url"]
    try:
        found = subprocess.run(command, capture_output=True, text=True, timeout=10, check=False)
    except (OSError, subprocess.TimeoutExpired):
        return "unknown"
    return re.sub(r"//[^/@]*@", "//", found.stdout.strip()) or "none"


def theme(folder: Path) -> dict:
    name = re.search(r"Theme Name\s*:\s*(.+)", text(folder / "style.css")[:8192])
    return {
        "folder": folder.name,
        "name": name.group(1).strip() if name else None,
        "repository": origin(folder),
    }


def described(root: Path) -> dict:
    # WordPress also finds its settings one folder above.
    config = text(root / "wp-config.php") or text(root.parent / "wp-config.php")
    version = re.search(r"\$wp_version = '([^']+)'", text(root / "wp-includes/version.php"))
    prefix = re.search(r"^\s*\$table_prefix\s*=\s*['\"]([^'\"]*)", config, re.M)
    themes = root / "wp-content/themes"
    return {
        "path": str(root),
        "version": version.group(1) if version else None,
        "configured": bool(config),
        "address": setting(config, "WP_HOME"),
        "database": {"name": setting(config, "DB_NAME"), "host": setting(config, "DB_HOST")},
        "tables": prefix.group(1) if prefix else None,
        "themes": [theme(folder) for folder in sorted(themes.glob("*")) if folder.is_dir()],
        "repository": origin(root),
    }


def main() -> None:
    folder = Path(sys.argv[1] if len(sys.argv) > 1 else ".").expanduser().resolve()
    found = wordpress_of(folder)
    if not found:
        sys.exit(f"No WordPress in {folder} or around it.")
    print(json.dumps([described(root) for root in found], indent=2, ensure_ascii=False))


main()
