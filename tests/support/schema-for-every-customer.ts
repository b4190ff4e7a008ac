// The database of a software that has a schema for each of its customers, `tenant_0001` and so on, all with the
// same 50 tables. With 3,000 of them it has 150,000 tables and a million columns, and takes minutes to make.
import pg from 'pg'

const SESSIONS = 4

export async function addCustomerSchemas(server: pg.ClientConfig, count: number): Promise<void> {
  const share = Math.ceil(count / SESSIONS)
  const makeShare = async (_: unknown, at: number) => {
    const client = new pg.Client(server)
    await client.connect()
    try {
      await client.query(customerSchemas(at * share + 1, Math.min((at + 1) * share, count)))
    } finally {
      await client.end()
    }
  }
  await Promise.all(Array.from({ length: SESSIONS }, makeShare))
}

function customerSchemas(first: number, last: number): string {
  return `DO $$
    DECLARE
      tenant text;
      item text;
    BEGIN
      FOR n IN ${first}..${last} LOOP
        tenant := 'tenant_' || lpad(n::text, 4, '0');
        EXECUTE format('CREATE SCHEMA %I', tenant);
        EXECUTE format('CREATE TABLE %I.customers (id int PRIMARY KEY, name varchar(80), city varchar(80),
          phone varchar(20), vat_id varchar(20), since date)', tenant);
        EXECUTE format('CREATE TABLE %I.invoices (id int PRIMARY KEY,
          customer_id int REFERENCES %1$I.customers, total numeric(12, 2), due date, paid_at timestamptz,
          tenant_no int DEFAULT %2$s)', tenant, n);
        EXECUTE format('INSERT INTO %I.customers (id, name) VALUES (1, %L)', tenant, 'Customer of ' || tenant);
        FOR part IN 1..12 LOOP
          FOREACH item IN ARRAY ARRAY['orders', 'stock', 'contracts', 'visits'] LOOP
            EXECUTE format('CREATE TABLE %I.%I (id int PRIMARY KEY, code int, amount numeric(12, 2), state int,
              is_open boolean, added_at timestamptz, changed_at timestamptz)', tenant, item || '_' || part);
          END LOOP;
        END LOOP;
        COMMIT;
      END LOOP;
    END $$`
}
