/** Trigram indexes that store no text of their own. 'rebuild' fills them without duplicating existing entries. */
export const SEARCH_INDEXES = `
  CREATE VIRTUAL TABLE IF NOT EXISTS orders_search_fts USING fts5(
    order_number, content='orders', content_rowid='id', tokenize='trigram'
  );
  CREATE TRIGGER IF NOT EXISTS trg_orders_search_ai AFTER INSERT ON orders BEGIN
    INSERT INTO orders_search_fts (rowid, order_number) VALUES (NEW.id, NEW.order_number);
  END;
  CREATE TRIGGER IF NOT EXISTS trg_orders_search_ad AFTER DELETE ON orders BEGIN
    INSERT INTO orders_search_fts (orders_search_fts, rowid, order_number) VALUES ('delete', OLD.id, OLD.order_number);
  END;
  CREATE TRIGGER IF NOT EXISTS trg_orders_search_au AFTER UPDATE OF order_number ON orders BEGIN
    INSERT INTO orders_search_fts (orders_search_fts, rowid, order_number) VALUES ('delete', OLD.id, OLD.order_number);
    INSERT INTO orders_search_fts (rowid, order_number) VALUES (NEW.id, NEW.order_number);
  END;

  CREATE VIRTUAL TABLE IF NOT EXISTS customers_search_fts USING fts5(
    name, phone, phone_digits, content='customers', content_rowid='rowid', tokenize='trigram'
  );
  CREATE TRIGGER IF NOT EXISTS trg_customers_search_ai AFTER INSERT ON customers BEGIN
    INSERT INTO customers_search_fts (rowid, name, phone, phone_digits)
    VALUES (NEW.rowid, NEW.name, NEW.phone, NEW.phone_digits);
  END;
  CREATE TRIGGER IF NOT EXISTS trg_customers_search_ad AFTER DELETE ON customers BEGIN
    INSERT INTO customers_search_fts (customers_search_fts, rowid, name, phone, phone_digits)
    VALUES ('delete', OLD.rowid, OLD.name, OLD.phone, OLD.phone_digits);
  END;
  CREATE TRIGGER IF NOT EXISTS trg_customers_search_au AFTER UPDATE OF name, phone, phone_digits ON customers BEGIN
    INSERT INTO customers_search_fts (customers_search_fts, rowid, name, phone, phone_digits)
    VALUES ('delete', OLD.rowid, OLD.name, OLD.phone, OLD.phone_digits);
    INSERT INTO customers_search_fts (rowid, name, phone, phone_digits)
    VALUES (NEW.rowid, NEW.name, NEW.phone, NEW.phone_digits);
  END;

  INSERT INTO orders_search_fts (orders_search_fts) VALUES ('rebuild');
  INSERT INTO customers_search_fts (customers_search_fts) VALUES ('rebuild');
`;
