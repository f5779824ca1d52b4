. own-website.sh

other_tables
