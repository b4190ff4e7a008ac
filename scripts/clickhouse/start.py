# Runs a ClickHouse server out of a library until it is killed.
# python3 start.py LIBRARY DATA_FOLDER HTTP_PORT
import ctypes, os, sys

config = os.path.join(os.path.dirname(os.path.abspath(__file__)), 'config.xml')
library = ctypes.CDLL(sys.argv[1])
# The server listens while a statement runs, so this one takes years.
statement = (
    'SYSTEM START LISTEN HTTP; '
    'SELECT sum(sleep(1)) FROM numbers(1000000000) SETTINGS max_block_size = 1, max_threads = 1'
)
args = ['clickhouse', f'--path={sys.argv[2]}', f'--http_port={sys.argv[3]}']
args += [f'--config-file={config}', f'--query={statement}']
texts = (ctypes.c_char_p * len(args))(*(text.encode() for text in args))
library.chdb_query_cmdline.restype = ctypes.c_void_p
library.chdb_result_error.restype = ctypes.c_char_p
result = library.chdb_query_cmdline(len(args), texts)
error = library.chdb_result_error(ctypes.c_void_p(result))
sys.exit(error.decode() if error else 'the server has ended')
