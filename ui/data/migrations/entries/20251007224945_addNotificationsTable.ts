/**
 * Creates the notifications table with separate indexes on level and creation time, for filtering
 * by one and sorting by the other.
 */
export default `
CREATE TABLE notifications (
  id TEXT PRIMARY KEY NOT NULL,
  level TEXT NOT NULL,
  message TEXT NOT NULL,
  metadata TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE INDEX notificationsLevelIdx ON notifications (level);
--> statement-breakpoint
CREATE INDEX notificationsCreatedAtIdx ON notifications (createdAt);
`
