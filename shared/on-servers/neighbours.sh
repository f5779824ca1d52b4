. own-website.sh

other_websites
other_tables
