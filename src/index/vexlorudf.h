/* For writers of plugins that add functions to expressions, weigh documents in a way of their own, or change the words
 * of documents and queries. A function NAME comes in a shared library as
 *
 *   long long NAME ( vexlor_udf_init * init, vexlor_udf_args * args, char * error );
 *   double    NAME ( ... );		for functions that return a float
 *   char *    NAME ( ... );		for texts: from args->fn_malloc, ending in a zero byte
 *   int  NAME_init ( vexlor_udf_init * init, vexlor_udf_args * args, char * message );		0 for success
 *   void NAME_deinit ( vexlor_udf_init * init );
 *
 * Setting *error to 1 makes the function answer 0 for the rest of the query. A ranker NAME comes as
 *
 *   int  NAME_init ( void ** data, vexlor_ranker_init * init, char * message );		0 for success
 *   void NAME_update ( void * data, vexlor_ranker_hit * hit );		for each hit of a document
 *   unsigned int NAME_finalize ( void * data, int weight );		the document's weight; gets that of its words
 *   int  NAME_deinit ( void * data );
 *
 * Only finalize is a must. After a failed init, deinit is called only when init has set *data.
 *
 * A filter NAME of words, for the key index_token_filter, comes as
 *
 *   char * NAME_push_token ( void * data, char * word, int * more, int * places );		the word to index; null for none
 *   char * NAME_get_extra_token ( void * data, int * places );		when *more was set to 1: further words, then null
 *   int  NAME_end_field ( void * data );		not 0 when further words follow
 *   void NAME_begin_field ( void * data, int field );
 *   int  NAME_init ( void ** data, int fields, const char ** names, const char * options, char * message );
 *   int  NAME_begin_document ( void * data, const char * options, char * message );		0 for success
 *   void NAME_deinit ( void * data );
 *
 * Only push_token is a must. *places, 1 unless changed, tells how far the word stands behind the one before. While no
 * fields are known, for the words of stopwords and wordforms, init is called without any: when it fails then, these
 * words stay as they are. After a failed init, deinit is called only when init has set *data. begin_document is called
 * only for a document that a live index gets with options of its own: it has an init and a deinit to itself, and when
 * begin_document fails, it is refused.
 *
 * A filter NAME for the words of queries, which name it in m_sQueryTokenFilterName, comes as
 *
 *   int  NAME_init ( void ** data, int room, const char * options, char * message );		0 for success
 *   char * NAME_push_token ( void * data, char * word, int * places, const char * typed, int length );
 *   void NAME_pre_morph ( void * data, char * word, int * stopword );
 *   int  NAME_post_morph ( void * data, char * word, int * stopword );
 *   void NAME_deinit ( void * data );		not after a failed init
 *
 * None is a must. push_token gets each word, and each sign, such as "(", which has to stay as it is. It returns the
 * word to search for; null ends the query there. typed, without a zero byte, is what the query has. *places, 0 unless
 * changed, tells how many more places lie before the word. Then pre_morph and post_morph get it, before and after
 * morphology, and can set *stopword to 1 to leave it out. What they write to word only decides whether it is a
 * stopword; post_morph has to return 1 for that. Each may write room bytes to word, with the zero byte.
 *
 * Each library has int LIBRARY_ver () that returns VEXLOR_UDF_VERSION. */

#pragma once

#ifdef __cplusplus
extern "C"
{
#endif

#define VEXLOR_UDF_VERSION 9
#define VEXLOR_UDF_ERROR_LEN 256 /* the room for the message of an init function */

/* kinds of arguments */
#define VEXLOR_UDF_TYPE_UINT32 1
#define VEXLOR_UDF_TYPE_UINT32SET 2 /* the number of words, then the values */
#define VEXLOR_UDF_TYPE_INT64 3
#define VEXLOR_UDF_TYPE_FLOAT 4
#define VEXLOR_UDF_TYPE_STRING 5   /* with its length in str_lengths; no zero byte behind it */
#define VEXLOR_UDF_TYPE_INT64SET 6 /* the number of words, then the values of two words each, the lower one first */
#define VEXLOR_UDF_TYPE_FACTORS 7  /* for the functions that read ranking factors */
#define VEXLOR_UDF_TYPE_JSON 8	   /* as JSON text, like a string; null when there is none */

	typedef struct
	{
		void * func_data; /* the function's own */
		char is_const;
	} vexlor_udf_init;

	typedef struct
	{
		int arg_count;
		int * arg_types;
		char ** arg_values; /* numbers: the address of the value */
		char ** arg_names;	/* can be null */
		int * str_lengths;
		void * ( *fn_malloc ) ( int size );
	} vexlor_udf_args;

	/* For rankers. */

	typedef struct vexlor_ranker_init
	{
		int num_field_weights;
		const int * field_weights;
		const char * options;	   /* of the query; null for none */
		unsigned int payload_mask; /* a bit for each field that holds numbers in place of positions */
		int num_query_words;	   /* distinct ones */
		int max_qpos;
	} vexlor_ranker_init;

	typedef struct vexlor_ranker_hit
	{
		unsigned long long doc_id;
		unsigned int hit_pos; /* the field in the upper 8 bits; the next one marks the field's last word; from 1 */
		unsigned short query_pos;
		unsigned short node_pos;
		unsigned short span_length;	 /* words of the query that it covers */
		unsigned short match_length; /* words of the document */
		unsigned int weight;
		unsigned int query_pos_mask;
	} vexlor_ranker_hit;

	/* Ranking factors of one document. */

	typedef struct
	{
		int hit_count;
		int id;
		int lcs;
		int word_count;
		float tf_idf;
		float min_idf;
		float max_idf;
		float sum_idf;
		int min_hit_pos;
		int min_best_span_pos;
		char exact_hit;
		int max_window_hits;
		int min_gaps;
		char exact_order;
		float atc;
		int lccs;
		float wlccs;
	} vexlor_field_factors_t;

	typedef struct
	{
		int counted; /* 0: the word is missing, or another one stands for it */
		int id;		 /* its position in the query, from 1 */
		int tf;
		float idf;
	} vexlor_term_factors_t;

	typedef struct
	{
		int bm25;
		float bm25a;
		unsigned int field_mask;
		int doc_word_count;
		int field_count;
		int max_query_pos;
		vexlor_field_factors_t * fields; /* field_count */
		vexlor_term_factors_t * terms;	 /* max_query_pos */
		int * per_field_tf;				 /* of each field: max_query_pos + 1, by the position in the query */
	} vexlor_factors_t;

	/* Each returns 0 for success. Always init, then unpack, and deinit whether that worked or not. */
	int vexlor_factors_init ( vexlor_factors_t * factors );
	int vexlor_factors_unpack ( const unsigned int * packed, vexlor_factors_t * factors );
	int vexlor_factors_deinit ( vexlor_factors_t * factors );

	/* For a few factors, read them where they are. A field without hits and a word that is not counted give null, and
	 * all factors of null are 0. The float functions are for factors that are floats. */
	const unsigned int * vexlor_get_field_factors ( const unsigned int * packed, int field );
	const unsigned int * vexlor_get_term_factors ( const unsigned int * packed, int position ); /* from 1 */

	/* 1 bm25, 2 bm25a (float), 3 field_mask, 4 doc_word_count, 5 field_count, 6 max_query_pos, 7 exact_hit and 8
	 * exact_order: a bit for each field; the pointer leads to those of all fields */
	int vexlor_get_doc_factor_int ( const unsigned int * packed, int factor );
	float vexlor_get_doc_factor_float ( const unsigned int * packed, int factor );
	const unsigned int * vexlor_get_doc_factor_ptr ( const unsigned int * packed, int factor );
	/* 1 hit_count, 2 lcs, 3 word_count, 4 tf_idf, 5 min_idf, 6 max_idf, 7 sum_idf (floats), 8 min_hit_pos,
	 * 9 min_best_span_pos, 10 max_window_hits, 11 min_gaps, 12 atc (float), 13 lccs, 14 wlccs (float) */
	int vexlor_get_field_factor_int ( const unsigned int * field, int factor );
	float vexlor_get_field_factor_float ( const unsigned int * field, int factor );
	/* 1 counted, 2 tf, 3 idf (float) */
	int vexlor_get_term_factor_int ( const unsigned int * term, int factor );
	float vexlor_get_term_factor_float ( const unsigned int * term, int factor );

#ifdef __cplusplus
}
#endif
