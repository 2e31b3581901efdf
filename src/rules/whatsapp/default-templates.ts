export interface WhatsAppTemplate {
  id: string;
  name: string;
  /** Lines separated by a line feed, with placeholders written as `{key}`. */
  body: string;
}

function template(id: string, name: string, lines: string[]): WhatsAppTemplate {
  return { id, name, body: [...lines, 'Reply STOP to opt out.'].join('\n') };
}

export const DEFAULT_WHATSAPP_TEMPLATES: readonly WhatsAppTemplate[] = [
  template('receipt', 'Digital Receipt', [
    'Dear {customer_name},',
    'Your purchase at {store_name} has been completed.',
    'Bill #: {bill_no} ({order_date})',
    '',
    'Items:',
    '{order_items}',
    '',
    'Total: {total} ({payment_method})',
    'You have earned {points_earned} points on this purchase.',
    'Updated balance: {points_balance} ({points_value})',
    'Share feedback: {feedback_link}',
  ]),
  template('feedback', 'Feedback Request', [
    'Hi {customer_name}, thank you for visiting {store_name}!',
    'We would love to hear how your order (#{bill_no}) was today.',
    'Share your feedback: {feedback_link}',
    'Follow us: {instagram}',
  ]),
  template('loyalty_milestone', 'Loyalty & Milestone Reward', [
    'Congratulations {customer_name}!',
    'You have earned {points_earned} points at {store_name} and your loyalty balance is now {points_balance} points (worth {points_value}).',
    'Redeem your points on your next visit!',
  ]),
  template('visit_milestone', 'Visit Milestone Reward', [
    'Thank you for {visit_count} visits to {store_name}, {customer_name}!',
    'Total spent with us: {total_spent}. Current points balance: {points_balance} ({points_value}).',
    'We appreciate your loyalty and look forward to seeing you again!',
  ]),
  template('winback', 'Win-Back Reminder', [
    'Hi {customer_name}, we miss you at {store_name}!',
    'Your last visit was on {last_visit_date}, and you have {points_balance} points ({points_value}) ready to use.',
    'See you soon! Contact: {store_phone}',
  ]),
  template('stamp_progress', 'Stamp Card Reminder', [
    'Hi {customer_name}! You have {stamps_progress} of {stamps_needed} stamps at {store_name}.',
    'Just {stamps_left} more and your next drink is on us.',
  ]),
  template('stamp_gift_ready', 'Stamp Card Gift Ready', [
    'Congratulations {customer_name}! Your stamp card at {store_name} is full.',
    'Your next drink is on us. Just tell us your phone number at the till (card {card_number}).',
  ]),
  template('birthday', 'Birthday Greeting', [
    'Happy birthday, {customer_name}! 🎂',
    'Everyone at {store_name} wishes you a wonderful day. Come by and celebrate with us!',
  ]),
  template('birthday_gift', 'Birthday Greeting with Gift', [
    'Happy birthday, {customer_name}! 🎂',
    'Everyone at {store_name} wishes you a wonderful day. A free drink is waiting for you: just tell us your phone number at the till.',
  ]),
  template('stamp_gift_used', 'Stamp Card Gift Used', [
    'Hi {customer_name}, your free drink was used today at {store_name}.',
    "If it wasn't you, please tell us.",
  ]),
];
