# What was due since a backup has been done: payments in the queue of WooCommerce (Action Scheduler), and mails of others. Of these
# tables, those that hold it. PREFIX
done_since() { grep -ix "$1[a-z0-9_]*\(actionscheduler_\(actions\|claims\|groups\|logs\)\|\(mail\|newsletter\|notification\|queue\)[a-z0-9_]*\)"; }
